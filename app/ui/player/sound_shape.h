#pragma once

// What a file without a picture shows in its place: a note, its name, and the shape of its sound with the
// part that has been played.

#include "app/gui/ui.h"
#include "core/media/waveform.h"
#include "core/player/controller.h"

#include <optional>
#include <string_view>

namespace AiSelkwin::ui::sound_view {

// The peaks of the sound that is being played, once they are known.
class SoundShape {
public:
    void update(aiselkwin_core::player::PlayerMedia const& media, aiselkwin_core::Wake const& wake);
    [[nodiscard]] std::span<float const> peaks() const { return peaks_; }

private:
    struct Job : aiselkwin_core::media::waveform::WaveformJob {
        ~Job() { cancel.request_stop(); }
    };
    std::uint32_t stream_ = 0;
    std::unique_ptr<Job> job_;
    aiselkwin_core::media::waveform::Peaks peaks_;
};

// `played` is a part of the whole, from 0 to 1. Until there are peaks, the shape is left out.
void show(gui::Ui const& ui, std::string_view name, std::span<float const> peaks, double played);

} // namespace AiSelkwin::ui::sound_view
