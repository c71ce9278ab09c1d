#pragma once

// Stands in the player's place where there is no ffmpeg: says so, downloads it, or asks the user where it lies.

#include "app/gui/ui.h"
#include "app/session/ffmpeg.h"
#include "app/session/wish.h"

namespace AiSelkwin::ui {

void show_ffmpeg_setup(gui::Ui& ui, session::Ffmpeg& ffmpeg, session::Wishes& wishes);

} // namespace AiSelkwin::ui
