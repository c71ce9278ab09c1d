#pragma once

// How cards write commands, files that are joined, passages and measurements. No command's text holds a character that
// nobody sees: what is shown is what is copied.

#include "core/ffmpeg/assemble.h"
#include "core/jobs/checks.h"
#include "core/jobs/proposal.h"

#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace AiSelkwin::session::card_texts {

namespace core = aiselkwin_core;
namespace fs = std::filesystem;

// "ffmpeg -i clip.mp4 -c copy out.mkv", as people read it. The loaded video is named once, also where the
// model wrote it itself.
std::string proposed_command_text(core::jobs::ProposedCommand const& command,
                                  std::optional<fs::path> const& video);
// The same for a list of arguments.
std::string command_line_text(std::span<std::string const> arguments);

// The arguments behind a proposed command's text, for a shell that stands in the video's folder.
std::vector<std::string> proposed_arguments(core::jobs::ProposedCommand const& command,
                                            std::optional<fs::path> const& video);
// Safe to be pasted: a film may be named "a$(rm -rf ~).mp4", and a terminal runs what follows a line break.
std::string shell_line(std::span<std::string const> arguments);

// "assemble concat a.mp4 + b.mp4 -> joined.mp4 transition 500ms"
std::string assemble_summary(core::jobs::CheckedAssemble const& files);
std::string assemble_problem_text(core::ffmpeg::assemble::AssembleError const& problem);

// "-23.4", with the decimal mark of the interface's language.
std::string decimal_text(double value);
// "00:00:10.000-00:00:20.000, 00:00:30.000-00:00:40.000"
std::string span_list_text(std::span<core::ffmpeg::assemble::Span const> spans);
// What is left out between the passages that are kept.
std::vector<core::ffmpeg::assemble::Span> removed_spans(std::span<core::ffmpeg::assemble::Span const> kept,
                                                        core::Duration video);

} // namespace AiSelkwin::session::card_texts
