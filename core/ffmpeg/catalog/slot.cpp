/*
 * Hands out one shared catalogue and replaces it when another executable is asked for. The lock is
 * held through the loading or building, so those who wait find the result ready. Whoever holds an
 * earlier pointer keeps that catalogue alive and unchanged.
 */
#include "core/ffmpeg/catalog/slot.h"

#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/paths.h"

#include <system_error>

namespace aiselkwin_core::ffmpeg::catalog {

namespace {

constexpr log::Logger logger{"aiselkwin_core::ffmpeg::catalog"};

} // namespace

std::shared_ptr<Catalog const> CatalogSlot::of(std::filesystem::path const& ffmpeg) {
    std::lock_guard const lock(mutex_);
    bool const is_known = catalog_ && path_parts::same(ffmpeg_, ffmpeg);
    if (is_known && is_final_) return catalog_;
    // Without a folder of the program's own nothing is kept: in a shared one, others could plant a catalogue.
    if (auto const data = paths::data_folder()) {
        auto const cache = *data / "cache" / "ffmpeg";
        std::error_code error;
        std::filesystem::create_directories(cache, error);
        if (error) logger.warn("the ffmpeg catalog's cache folder could not be created: {}", error.message());
        catalog_ = std::make_shared<Catalog const>(load_or_build(ffmpeg, cache));
    } else {
        catalog_ = std::make_shared<Catalog const>(build_catalog(ffmpeg));
    }
    ffmpeg_ = ffmpeg;
    // The first result that isn't whole leaves this false, so the next request for the same path
    // builds again. That second result is final, whole or not.
    is_final_ = is_known || catalog_->is_whole;
    return catalog_;
}

} // namespace aiselkwin_core::ffmpeg::catalog
