#pragma once

// The audio and subtitle tracks of the opened film, which of them are in use, and the words to show. A
// subtitle track is a text stream in the film, a stream of pictures in it, which is burnt into the decoded
// picture, or a file beside it.

#include "core/base/cancel.h"
#include "core/base/duration.h"
#include "core/ffmpeg/probe.h"
#include "core/subtitles/document.h"

#include <cstdint>
#include <expected>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace aiselkwin_core::player {

struct EmbeddedText {
    std::uint32_t stream = 0; // among the film's subtitle streams
    // What it is read as: SubRip cannot tell the shapes that ASS draws from words.
    subtitles::SubtitleFormat format = subtitles::SubtitleFormat::Srt;
    bool operator==(EmbeddedText const&) const = default;
};
struct EmbeddedBitmap {
    std::uint32_t stream = 0;
    bool operator==(EmbeddedBitmap const&) const = default;
};
struct ExternalFile {
    std::filesystem::path path;
    bool operator==(ExternalFile const&) const = default;
};
using TrackSource = std::variant<EmbeddedText, EmbeddedBitmap, ExternalFile>;

struct AudioTrack {
    std::string label;
    std::uint32_t stream = 0; // among the film's audio streams
};

using Cues = std::vector<subtitles::Cue>; // plain lines in the order of their starts

struct SubtitleTrack {
    std::string label;
    TrackSource source;
    std::optional<Cues> cues = {}; // once loaded
};

struct Tracks {
    std::vector<AudioTrack> audio;
    std::vector<SubtitleTrack> subtitles;
    std::size_t selected_audio = 0;
    std::optional<std::size_t> selected_subtitle;

    // What has to be loaded before the choice can be shown; nothing when it is there already, or is burnt in.
    std::optional<TrackSource> select_subtitle(std::optional<std::size_t> choice);
    // Keeps what loading a track gave. A failure takes the track off the screen and is handed back.
    std::optional<std::string> store_cues(std::size_t track, std::expected<Cues, std::string> result);

    [[nodiscard]] std::optional<std::string> cue_at(Duration position) const;
    [[nodiscard]] std::optional<std::uint32_t> burnt_in() const; // the selected stream of pictures
    // The subtitle file that is named like this one or like this film, whatever their extensions.
    [[nodiscard]] std::optional<std::size_t> find_file(std::filesystem::path const& path) const;
    // Where exactly this file is listed, after it was added when it was not; nothing for other kinds of
    // files.
    std::optional<std::size_t> find_or_add_file(std::filesystem::path const& path);
    // A file, or a folder with such files, is gone, and its words with it. Any other choice stays.
    void drop_files(std::filesystem::path const& gone);
};

namespace tracks {

// The film's own tracks; subtitles that the player cannot show are left out.
Tracks of(ffmpeg::probe::MediaInfo const& film);

// Cues that overlap are shown together.
std::optional<std::string> find_cue(Cues const& cues, Duration position);

// Blocks as long as ffmpeg or the disk needs, and throws Cancelled when the token asks.
[[nodiscard]] std::expected<Cues, std::string> extract_subtitle_track(TrackSource const& source,
                                                                      std::filesystem::path const& ffmpeg,
                                                                      std::filesystem::path const& film,
                                                                      CancelToken const& stop = {});

// Where a file lies that a list of the folder showed as `name`; its real name may not be valid text.
std::filesystem::path file_in_folder(std::filesystem::path const& folder, std::string_view name);

} // namespace tracks

} // namespace aiselkwin_core::player
