/*
 * Stores a video's start and end markers as one small JSON record in a file, and reads that record
 * back. Writing goes through a background writer, while reading asks that writer for its latest
 * value first and the disk second. Whatever is wrong with a file, the reader gets empty markers
 * and the reason goes to the log. Moving films is handed to the same writer, which supplies the
 * values it still keeps.
 */
#include "core/player/markers.h"

#include "core/base/json.h"
#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/timecode.h"
#include "core/media/moved_keys.h"
#include "core/paths.h"

#include <cerrno>
#include <nlohmann/json.hpp>

namespace aiselkwin_core::player::markers {

namespace fs = std::filesystem;
namespace history_store = chat::history_store;

namespace {

constexpr log::Logger logger{"aiselkwin_core::player::markers"};
// In bytes, compared before the content is loaded: a file of exactly 65536 is still read, one of
// 65537 is not.
constexpr std::uintmax_t largest_file = 65536;
constexpr std::uint64_t format_version = 1;

struct MarkersFile {
    std::uint64_t version = 0;
    Markers markers;
};

// A missing key and a null both mean that no marker is set. Any other value that is no unsigned
// number is an error, which fails the whole record: a good start is not kept beside a bad end.
std::expected<std::optional<Duration>, json::ParseError> marker(Json const& record, char const* key) {
    auto const* const value = json::member(record, key);
    if (!value || value->is_null()) return std::nullopt;
    auto const milliseconds = json::as_unsigned(value);
    if (!milliseconds) return std::unexpected(json::ParseError{fmt::format("{} is no time", key)});
    return Duration::of_milliseconds(*milliseconds);
}

// Demands a version but does not judge it; read_markers_file() compares it afterwards. A record of
// another version whose times cannot be read therefore counts as corrupt, not as another format.
std::expected<MarkersFile, json::ParseError> parse(std::string_view text) {
    auto const record = TRY(json::parse(text));
    auto const version = json::as_unsigned(json::member(record, "version"));
    if (!version) return std::unexpected(json::ParseError{"no version"});
    auto const start = TRY(marker(record, "start_ms"));
    auto const end = TRY(marker(record, "end_ms"));
    return MarkersFile{.version = *version, .markers = {.start = start, .end = end}};
}

std::string shown(std::optional<Duration> time) {
    return time ? media::timecode::format_hms_millis(*time) : "none";
}

// An empty OrderedJson is null, which marker() reads back as no marker.
OrderedJson stored(std::optional<Duration> time) {
    return time ? OrderedJson(time->milliseconds()) : OrderedJson();
}

} // namespace

std::optional<fs::path> markers_dir() {
    auto const data = paths::data_folder();
    return data ? std::optional(*data / "markers") : std::nullopt;
}

Markers read_markers_file(fs::path const& folder, std::string const& key) {
    auto const path = history_store::file_name_for(folder, key);
    auto const shown_path = path_parts::display(path);
    std::error_code error;
    auto const size = fs::file_size(path, error);
    // A video without markers has no file, so this ordinary case stays out of the log. Other
    // errors go on to read_file(), whose own error is then logged.
    if (error == std::errc::no_such_file_or_directory) return {};
    if (!error && size > largest_file) {
        logger.warn("markers too large ({} bytes), ignored: {}", size, shown_path);
        return {};
    }
    auto const text = files::read_file(path);
    if (!text) {
        logger.warn("markers unreadable, ignored ({}): {}", text.error().text(), shown_path);
        return {};
    }
    auto const file = parse(*text);
    if (!file)
        logger.warn("markers corrupt, ignored ({}): {}", file.error().detail, shown_path);
    else if (file->version != format_version)
        logger.warn("markers of format {} (expected {}), ignored: {}", file->version, format_version,
                    shown_path);
    else {
        logger.info("markers read: start {}, end {}", shown(file->markers.start), shown(file->markers.end));
        return file->markers;
    }
    return {};
}

std::expected<void, files::IoError> write_markers_file(fs::path const& folder, std::string const& key,
                                                       Markers const& markers) {
    if (history_store::is_old_version_folder(folder))
        return std::unexpected(files::IoError(EACCES, "the old version's folder is never written"));
    OrderedJson const record = {{"version", format_version},
                                {"video", key}, // for people: the file's own name tells whose it is
                                {"start_ms", stored(markers.start)},
                                {"end_ms", stored(markers.end)}};
    return files::write_atomic(history_store::file_name_for(folder, key), json::to_text(record));
}

// The writer's function holds its own copy of the folder, taken from folder_, since the parameter
// has been moved from by then. This needs folder_ to be declared before writer_.
MarkersStore::MarkersStore(std::optional<fs::path> folder)
    : folder_(std::move(folder)),
      writer_("slk-markers", [folder = folder_](std::string const& key, Markers const& markers) {
          if (!folder) return false;
          auto const written = write_markers_file(*folder, key, markers);
          if (!written) logger.warn("markers not written: {}", written.error().text());
          return written.has_value();
      }) {}

Markers MarkersStore::read(std::string const& key) const {
    // A value that the writer still knows may be newer than the file, so it goes first.
    if (auto const latest = writer_.latest(key)) return *latest;
    return folder_ ? read_markers_file(*folder_, key) : Markers();
}

void MarkersStore::follow_move(fs::path from, fs::path to) {
    if (!folder_) return;
    // The folder and both paths are held by value, so the job does not depend on the caller's
    // variables.
    writer_.run([folder = *folder_, from = std::move(from), to = std::move(to)](auto& kept) {
        auto const load = [&](std::string const& key) {
            return std::optional(read_markers_file(folder, key));
        };
        // The two values are not mixed: the second is taken whole, so a start from one is not
        // paired with an end from the other.
        history_store::take_along(folder, from, to, kept, load,
                                  [](auto const&, auto const& own) { return own; });
    });
}

} // namespace aiselkwin_core::player::markers
