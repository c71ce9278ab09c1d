#pragma once

// The times in a command's filters count from the film's beginning where the output seeks ("-ss" behind the "-i"), and
// from the part's where the input does. Models write either, wherever their "-ss" stands: a fade-out at 29 s of a part
// that is ten long leaves it black, or is never seen. So the times themselves have to tell which clock was meant.

#include "core/ffmpeg/gate.h"
#include "core/ffmpeg/graph.h"
#include "core/ffmpeg/probe.h"
#include "core/ffmpeg/reading.h"

#include <span>
#include <string>

namespace aiselkwin_core::ffmpeg::clock {

enum class Clock { Film, Part };

// The clock that was meant is the one on which fades leave less of the part black. If both are equal, it is the one on
// which fewer of the moments that filters name lie outside the part, and then the one that ffmpeg goes by.
Clock meant_by(std::span<gate::WrittenOption const> options, reading::Stretch const& part,
               probe::MediaInfo const& film, Clock of_ffmpeg);

// Whether a filter must not see what lies outside the part: it changes the speed, goes by more than the moment itself,
// as "tile" and "loop" do, or fades in at once.
bool must_see_part_alone(std::span<gate::WrittenOption const> options, reading::Stretch const& part);

// Where ffmpeg seeks in the input, or a trim sets the times back, filters that go by the film's clock get it lent: those
// of subtitle files always, the others where it was meant. Not where those go by streams of several clocks.
bool can_be_lent(gate::WrittenOption const& option);
std::string with_clock_lent(gate::WrittenOption const& option, Clock meant, Duration start);

} // namespace aiselkwin_core::ffmpeg::clock
