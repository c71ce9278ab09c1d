#pragma once

// What is tested of an action before it gets a card that can run. Each check gives what the card needs, or the
// first reason against it, as a text in the interface language. `paths` are those found for the action: one
// for each input, then the output's.

#include "core/chat/parsed_action.h"
#include "core/ffmpeg/assemble.h"
#include "core/ffmpeg/probe.h"
#include "core/jobs/proposal.h"
#include "core/jobs/translation.h"

#include <cstddef>
#include <cstdint>
#include <expected>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace aiselkwin_core::jobs {

struct CheckedAssemble {
    chat::Assemble action;
    std::vector<std::filesystem::path> inputs;
    std::filesystem::path output;
};
[[nodiscard]] std::expected<CheckedAssemble, std::string>
check_media_paths(chat::Assemble const& action, std::vector<std::filesystem::path> const& paths,
                  std::optional<std::filesystem::path> const& video);

[[nodiscard]] std::expected<chat::translation::TranslationRequest, std::string>
check_translation(chat::TranslateSubtitles const& action, std::vector<std::filesystem::path> const& paths,
                  std::optional<std::filesystem::path> const& video);

struct PreparedSegments {
    ProposedCommand command; // its description is the card's title
    std::string summary;     // "edit_segments keep 00:00:01.000-00:00:02.000 -> out.mp4"
};
[[nodiscard]] std::expected<PreparedSegments, std::string>
prepare_edit_segments(chat::EditSegments const& action, std::filesystem::path const& output,
                      ffmpeg::probe::MediaInfo const* film); // none: not known yet

// Why a track of the player cannot be chosen. `kind_key` is that of an interface text: "Action.KindAudio".
std::string select_track(std::string_view kind_key, std::int64_t index, std::size_t tracks);
// How far the player is to jump: 10 s unless said otherwise; none for what is no positive time.
std::optional<Duration> seconds_to_duration(std::optional<double> seconds);
std::string format_list(std::vector<std::string> const& names); // " (a.srt, b.srt)"; empty without any

} // namespace aiselkwin_core::jobs
