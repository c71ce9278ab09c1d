#pragma once

// What one ffmpeg executable says of itself: the program never assumes what a build can do. A catalogue is
// built once for an executable, never changes, and is shared between threads read-only. Every lookup is by
// the exact name.

#include "core/ffmpeg/options.h"

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace aiselkwin_core::ffmpeg::catalog {

enum class StreamKind : std::uint8_t { Video, Audio, Subtitle };

// One row of a listing.
struct Entry {
    std::string name;
    std::string flags;              // as printed: "V....D", "DE"; "" where a listing has none
    std::optional<StreamKind> kind; // of encoders and decoders
    std::string description;        // a filter's begins with its pads: "V->V Scale the input"

    bool operator==(Entry const&) const = default;
};

// An empty list means that the listing could not be read or held nothing.
struct Catalog {
    std::vector<Entry> encoders;
    std::vector<Entry> decoders;
    std::vector<Entry> filters;
    std::vector<Entry> muxers;
    std::vector<Entry> demuxers;
    std::vector<Entry> bsfs;
    std::vector<Entry> hwaccels;
    std::vector<Entry> pix_fmts;
    std::vector<Entry> protocols;
    std::vector<Entry> buildconf;
    std::vector<CliOption> options;
    bool is_whole = true; // false where a list could not be read, perhaps only since the machine was busy

    [[nodiscard]] bool has_filter(std::string_view name) const;
    // For an option as ffmpeg lists it, and for "-noshortest" where "-shortest" is a switch; none when this
    // ffmpeg has no such option.
    [[nodiscard]] std::optional<bool> option_takes_value(std::string_view name) const;

    bool operator==(Catalog const&) const = default;
};

bool holds(std::vector<Entry> const& list, std::string_view name);

// Runs ffmpeg eleven times at once, which takes a part of a second, and at the worst a minute.
Catalog build_catalog(std::filesystem::path const& ffmpeg);

// The catalogue kept in the folder while the executable is provably the same file, else a new one, which is
// then kept there if it is whole.
Catalog load_or_build(std::filesystem::path const& ffmpeg, std::filesystem::path const& cache_folder);

} // namespace aiselkwin_core::ffmpeg::catalog
