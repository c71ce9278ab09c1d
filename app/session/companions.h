#pragma once

// The files beside the film that the model is told of: those that go with it, and those that may be included.
// The film brings them along when it opens; what the user drops for a film that still opens waits for it.

#include "app/session/player_state.h"
#include "core/chat/parsed_action.h"
#include "core/media/companions.h"

#include <filesystem>
#include <string>
#include <variant>
#include <vector>

namespace AiSelkwin::session {

class Companions {
public:
    using Path = std::filesystem::path;
    using FolderScan = core::media::extensions::FolderScan;

    void follow(PlayerState const& player); // once a frame
    [[nodiscard]] FolderScan const& scan() const { return scan_; }
    void replace(FolderScan scan) { scan_ = std::move(scan); } // the folder was read again

    core::chat::ActionOutcome include(std::vector<Path> const& files); // as the model asked

    enum class Dropped { Included, Refused, Waits }; // until the film is open
    Dropped include_dropped(Path const& film, Path const& file);

private:
    struct Waiting {
        Path film, file;
    };
    Film film_;
    FolderScan scan_;
    std::vector<Waiting> waiting_;
};

// For whoever had the folder read again.
std::string text_of(Companions::FolderScan const& scan);

} // namespace AiSelkwin::session
