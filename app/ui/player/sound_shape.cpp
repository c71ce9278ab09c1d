/*
 * Draws the panel of a sound, with note, title and waveform sized by the panel's height, and gets
 * the peaks for it. update starts a job for the current audio stream and takes the peaks when they
 * come; show receives them as a span and keeps nothing between frames.
 */
#include "app/ui/player/sound_shape.h"

#include "app/ui/look/theme.h"

#include <algorithm>

namespace AiSelkwin::ui::sound_view {

namespace core = aiselkwin_core;
using gui::Point;
using gui::Rect;

namespace {

constexpr float gap_below_note = 10, gap_below_title = 16;

void paint_note(gui::Painter const& painter, Point top, float size, gui::Colour ink) {
    float const stroke = std::max(0.07f * size, 2.f);
    Point const head = top + Point{-0.18f * size, 0.82f * size};
    Point const stem{head.x + 0.2f * size, top.y};
    painter.fill(Rect::around(head, {0.44f * size, 0.44f * size}), 0.22f * size, ink);
    painter.line({{stem.x, head.y}, stem, stem + Point{0.3f * size, 0.18f * size}}, stroke, ink);
}

// There must be at least one peak, which show makes sure of through has_band.
void paint_waveform(gui::Painter const& painter, theme::ThemePalette const& palette, Rect band,
                    std::span<float const> peaks, double played) {
    // The floor of 0.05 avoids a division by zero in silence and keeps faint sound low: a highest
    // peak of 0.01 fills a fifth of the band.
    float const highest = std::max(std::ranges::max(peaks), 0.05f);
    // One bar for every 3 units of width, but no more bars than peaks. A band of 600 with 1000
    // peaks gets 200 bars.
    auto const count = std::clamp<std::size_t>(static_cast<std::size_t>(band.width() / 3), 1, peaks.size());
    float const pitch = band.width() / static_cast<float>(count);
    float const head = band.left + band.width() * static_cast<float>(played);
    for (std::size_t i = 0; i < count; ++i) {
        // Whole-number division shares the peaks out with no gap: 10 peaks in 3 bars give 0 to 3,
        // 3 to 6 and 6 to 10. No share is empty, since count is at most the number of peaks.
        auto const from = peaks.size() * i / count, to = peaks.size() * (i + 1) / count;
        float const peak = std::ranges::max(peaks.subspan(from, to - from));
        Point const middle{band.left + (static_cast<float>(i) + 0.5f) * pitch, band.centre().y};
        painter.fill(Rect::around(middle, {pitch * 2 / 3, std::max(peak / highest * band.height(), 2.f)}), 1,
                     middle.x < head ? palette.brand_ink : palette.ink_3);
    }
    painter.fill({head - 1, band.top, head + 1, band.bottom}, 0, palette.ink_1);
}

} // namespace

void SoundShape::update(core::player::PlayerMedia const& media, core::Wake const& wake) {
    if (media.duration.is_zero()) return;
    if (!job_ || stream_ != media.audio_stream) {
        // The old peaks go at once, so the shape of another stream is not shown meanwhile.
        // Replacing job_ asks the old job to stop through its destructor.
        stream_ = media.audio_stream;
        peaks_.clear();
        job_ = std::make_unique<Job>(
            core::media::waveform::start(media.ffmpeg, media.source, stream_, media.duration, wake));
    }
    if (auto peaks = job_->peaks.try_receive()) peaks_ = std::move(*peaks);
}

void show(gui::Ui const& ui, std::string_view name, std::span<float const> peaks, double played) {
    auto const& palette = theme::palette_for(ui.context());
    auto const& painter = ui.painter();
    Rect const panel = ui.rect();
    painter.fill(panel, 10, palette.panel);

    float const height = panel.height();
    float const note = std::clamp(0.16f * height, 28.f, 64.f);
    float band = std::clamp(0.18f * height, 24.f, 96.f);
    Rect const column = Rect::around(panel.centre(), {0.8f * panel.width(), 0.6f * height});
    auto const title = ui.layout(name, gui::body(std::clamp(0.055f * height, 15.f, 26.f)),
                                 {.width = column.width(), .rows = 1});
    float const with_title = note + gap_below_note + title.height();
    bool const all_fit = with_title + gap_below_title + band <= column.height();

    // In a low panel the shape of the sound says more than the note. What lies below is left to subtitles.
    bool const without_note = !peaks.empty() && !all_fit;
    // The space below is at least 1.6 times the letter size that paint_cue picks for this height.
    // A panel 100 high keeps 22.4 free and has 77.6 of room; a title of 18 then leaves a band of
    // 43.6.
    float const room = height - std::max(0.2f * height, 1.6f * std::clamp(0.05f * height, 14.f, 40.f));
    if (without_note) band = std::min(room - title.height() - gap_below_title, 96.f);
    // A band under 4 is dropped, and the note then returns even in a low panel.
    bool const has_band = !peaks.empty() && band >= 4;

    float const block =
        (without_note && has_band ? title.height() : with_title) + (has_band ? gap_below_title + band : 0);
    float top = without_note && has_band ? panel.top + (room - block) / 2
                                         : std::max(panel.centre().y - block / 2, column.top);
    if (!without_note || !has_band) {
        paint_note(painter, {panel.centre().x, top}, note, palette.ink_2);
        top += note + gap_below_note;
    }
    painter.text({panel.centre().x - title.width() / 2, top}, title, palette.ink_1);
    top += title.height() + gap_below_title;
    if (has_band)
        paint_waveform(painter, palette, {column.left, top, column.right, top + band}, peaks, played);
}

} // namespace AiSelkwin::ui::sound_view
