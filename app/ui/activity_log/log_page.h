#pragma once

// The activity log as a page that fills the window: all lines or only the errors, to be read and copied.

#include "app/gui/ui.h"
#include "app/session/wish.h"
#include "app/ui/activity_log/activity_log.h"

#include <string>

namespace AiSelkwin::ui::activity_log {

class LogPage {
public:
    void open() { open_ = true; }
    [[nodiscard]] bool is_open() const { return open_; }
    void show(gui::Ui const& window, ActivityLog& log, session::Wishes& wishes);

private:
    void show_buttons(gui::Ui row, ActivityLog& log);
    void show_lines(gui::Ui const& page, gui::Rect place, ActivityLog const& log,
                    session::Wishes& wishes) const;
    [[nodiscard]] std::size_t shown(ActivityLog const& log) const;
    [[nodiscard]] bool shows(LogEntry const& entry) const { return entry.error || !errors_only_; }
    [[nodiscard]] std::string copied(ActivityLog const& log) const;

    bool open_ = false;
    bool errors_only_ = false;
};

} // namespace AiSelkwin::ui::activity_log
