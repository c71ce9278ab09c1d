#pragma once

// The pictures and details beside the videos of the list. Only a few are asked for at a time, those in view
// first: whoever scrolls through thousands of films waits for none that has gone by.

#include "app/gui/context.h"
#include "app/ui/files/rows.h"
#include "core/media/thumbs.h"
#include "core/runtime.h"

#include <optional>
#include <string>
#include <unordered_map>

namespace AiSelkwin::ui::files {

class Pictures {
public:
    using Location = core::ffmpeg::locate::FfmpegLocation;
    struct Shown {
        gui::Texture picture; // none: there is none, or not yet
        std::string details;
    };

    explicit Pictures(core::Wake wake) : wake_(wake), decoding_(std::move(wake)) {}

    void use(Location const& ffmpeg); // what another one could not read is tried again
    void take_in(gui::Context& context);
    // Rows `first` to `end` are in view.
    void want(Rows const& rows, std::size_t first, std::size_t end);
    [[nodiscard]] Shown const* find(Row const& row) const;
    void ask_again(); // the files may have changed; their pictures stay until the new ones are there
    void forget();    // for another folder

private:
    struct Entry {
        Shown shown;
        bool asked = false;
        bool awaited = false;
    };
    void want(Row const& row);
    void decode(gui::Context& context, std::string const& path, std::filesystem::path picture);
    void arrived(Entry& entry);

    core::Wake wake_;
    std::optional<Location> ffmpeg_;
    std::optional<core::media::thumbs::PictureService> service_; // from the first picture on
    std::unordered_map<std::string, Entry> entries_;             // by the files' paths
    std::size_t awaited_ = 0;
    core::runtime::Tasks decoding_;
};

} // namespace AiSelkwin::ui::files
