#pragma once

// The facts of a film that was opened: found out once, on a thread of its own, then shared and never changed.
// Whoever works for a film (the conversation, a card, the journal, a comparison) holds the pointer, and so
// keeps what it needs also when another film has taken its place.

#include "core/base/channel.h"
#include "core/ffmpeg/locate.h"
#include "core/ffmpeg/probe.h"
#include "core/media/companions.h"
#include "core/player/video_pipe.h"

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

namespace aiselkwin_core::player {

struct OpenedVideo {
    ffmpeg::probe::MediaInfo media;
    std::optional<Duration> picture_end; // of the picture alone
    bool is_plain = false;               // a decoder may stand by for it
    ffmpeg::locate::FfmpegLocation ffmpeg;
    std::optional<std::filesystem::path> folder;
    std::string storage_key;                             // under which its conversation and markers are kept
    media::extensions::FolderScan beside{};              // what else is in its folder
    std::vector<std::filesystem::path> subtitle_files{}; // those that go with it

    [[nodiscard]] std::filesystem::path const& path() const { return media.path; }
};

// How a film is decoded: all but the place and the size.
VideoPipeRequest pictures_of(ffmpeg::probe::MediaInfo const& media, std::filesystem::path ffmpeg);

// The same path means the same film, also after it was opened again. Nothing is the same as nothing.
bool same_film(OpenedVideo const* one, OpenedVideo const* other);
// In one folder, also where their links lead.
bool lie_together(OpenedVideo const* one, OpenedVideo const* other);

namespace opening {

struct Question {
    std::filesystem::path video;
    std::optional<ffmpeg::locate::FfmpegLocation> ffmpeg{}; // looked for when it is not known
    std::optional<std::filesystem::path> ffmpeg_folder{};   // the settings'
};

struct IsThere {}; // the first thing to learn: only now may another film make room
struct IsMissing {};
struct NoFfmpeg {};
struct Unreadable {
    std::string detail; // for the log
};
struct NothingToPlay {}; // neither a picture nor a sound
using Answer =
    std::variant<std::shared_ptr<OpenedVideo const>, IsMissing, NoFfmpeg, Unreadable, NothingToPlay>;

bool is_there(std::filesystem::path const& video); // asks the disk
// Blocks for as long as the disk, ffprobe and the search for ffmpeg need.
Answer open(Question const& question, Sender<IsThere> const& progress);

} // namespace opening

} // namespace aiselkwin_core::player
