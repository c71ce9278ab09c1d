#pragma once

// The catalogue of the ffmpeg in use, built once and shared by whoever needs it: the running turn, the checks
// of proposed commands, their previews. Asking for another executable's takes the place of the first. One that
// lacks a list is built once more, for the next who asks.

#include "core/ffmpeg/catalog.h"

#include <filesystem>
#include <memory>
#include <mutex>

namespace aiselkwin_core::ffmpeg::catalog {

class CatalogSlot {
public:
    // Blocks while it is read or built; others that ask meanwhile wait for the same one. Never null.
    std::shared_ptr<Catalog const> of(std::filesystem::path const& ffmpeg);

private:
    std::mutex mutex_;
    std::filesystem::path ffmpeg_;
    std::shared_ptr<Catalog const> catalog_;
    bool is_final_ = false; // an ffmpeg that never gives a list isn't asked for all of them each time
};

} // namespace aiselkwin_core::ffmpeg::catalog
