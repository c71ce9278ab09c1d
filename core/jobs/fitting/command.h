#pragma once

// A model's command, taken apart: what the rules look at and change.

#include "core/base/duration.h"
#include "core/base/extensions.h"
#include "core/ffmpeg/flow.h"
#include "core/ffmpeg/gate.h"
#include "core/ffmpeg/probe.h"
#include "core/ffmpeg/reading.h"
#include "core/jobs/proposal.h"

#include <filesystem>
#include <functional>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace aiselkwin_core::jobs::fitting {

// An input that is the film. `read` is none where it repeats or comes later: its times are others then.
struct Turn {
    std::uint32_t input;
    std::optional<ffmpeg::reading::Stretch> read;
};

struct Command {
    ffmpeg::reading::Stretch read;    // what ffmpeg reads of the film itself, which is always its first input
    std::vector<Turn> turns;          // the film once more
    std::optional<Duration> standing; // as the proposal has it
    bool drops_early_subtitles = false;
    std::vector<std::string> inputs; // the further ones with their options: "-loop", "1", "-i", "logo.png"
    std::vector<ffmpeg::gate::WrittenOption> options; // of the output
    std::filesystem::path output;
    bool names_film = false; // by an "-i" of its own, which may be left out

    [[nodiscard]] ffmpeg::reading::Stretch stretch() const; // of the film that ends up in the output
    [[nodiscard]] std::vector<std::string> output_arguments() const;

    // The film first.
    [[nodiscard]] std::vector<ffmpeg::flow::Input> known_inputs(ffmpeg::probe::MediaInfo const& film) const;
    [[nodiscard]] bool adds_any(std::initializer_list<media::MediaKind> kinds) const;
    [[nodiscard]] bool adds_subtitles_alone() const; // by nothing but "-i words.srt"
    [[nodiscard]] bool makes_film() const;           // by its name, and neither a sound nor a picture
    [[nodiscard]] bool copies_picture() const;
    [[nodiscard]] bool times_pictures() const;       // by itself, with "-vsync" or "-fps_mode"
    [[nodiscard]] std::string video_encoder() const; // also where nobody names one, as far as it matters here
    [[nodiscard]] bool refuses_odd_sides() const;
    [[nodiscard]] std::vector<ffmpeg::graph::FilterNode> filters() const;         // of all its graphs
    [[nodiscard]] bool uses(std::initializer_list<std::string_view> names) const; // any of them

    void remove(std::initializer_list<std::string_view> names);
    // The output's "-ss" becomes one of the film, and what counted on it goes along.
    void seek_in_film();
    void seek_in_output(); // the other way round
    // In front of all other filters, wherever the film's picture or sound enters the command and isn't copied. False
    // where it doesn't.
    using FiltersFor = std::function<std::string(Turn const& turn)>;
    bool add_first(ffmpeg::flow::Kind kind, FiltersFor const& filters_for);
    // As "-vf" or "-af", which ffmpeg takes only where no graph gives a stream of that kind, too.
    void add_own_filters(ffmpeg::flow::Kind kind, std::string_view filters);
};

std::optional<Duration> length_of(ffmpeg::probe::MediaInfo const& film); // none: unknown

// None where the text cannot be read: the gate says why.
std::optional<Command> take_apart(ProposedCommand const& proposed, std::filesystem::path const& film);
// Some arguments cannot be written as a text; the proposal then stays as it is.
void write(Command const& command, std::filesystem::path const& film, ProposedCommand& proposed);

} // namespace aiselkwin_core::jobs::fitting
