#pragma once

// The works that run or wait for their turn, each with a button that cancels it. In a lower place than all of
// them need they scroll.

#include "app/gui/ui.h"
#include "app/session/cards.h"

namespace AiSelkwin::ui::chat {

constexpr float least_job_rows = 30;                // high: one that is lower than usual
float job_rows_height(session::Cards const& cards); // 0 without a job
void show_job_rows(gui::Ui const& panel, gui::Rect place, session::Cards& cards);

} // namespace AiSelkwin::ui::chat
