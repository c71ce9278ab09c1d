#pragma once

// A model's command, taken apart: what the rules look at and change.

#include "core/base/duration.h"
#include "core/ffmpeg/flow.h"
#include "core/ffmpeg/gate.h"
#include "core/ffmpeg/reading.h"
#include "core/jobs/proposal.h"

#include <filesystem>
#include <initializer_list>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace aiselkwin_core::jobs::fitting {

struct Option {
    std::string name; // with its stream specifier: "-c:v"
    std::optional<std::string> value;
};

struct Command {
    // How ffmpeg reads the film itself, which is always its first input: from where, and how much.
    Duration start;
    std::optional<Duration> part;
    std::optional<Duration> standing; // as the proposal has it
    std::vector<std::string> inputs;  // the further ones with their options: "-loop", "1", "-i", "logo.png"
    std::vector<Option> options;      // of the output
    std::filesystem::path output;
    bool names_film = false; // also where its name could be left out

    // As the functions of ffmpeg/reading.h take them. The views last until an option changes.
    [[nodiscard]] std::vector<ffmpeg::gate::WrittenOption> written() const;
    [[nodiscard]] std::vector<std::string> output_arguments() const;
    [[nodiscard]] ffmpeg::reading::Stretch stretch() const; // of the film that ends up in the output
    [[nodiscard]] Duration read_of(Duration film) const;    // how much of it enters the filters

    [[nodiscard]] bool makes_film() const; // by its name, and neither a sound nor a picture
    [[nodiscard]] bool copies_picture() const;
    [[nodiscard]] bool times_pictures() const;       // by itself, with "-vsync" or "-fps_mode"
    [[nodiscard]] std::string video_encoder() const; // also where nobody names one, as far as it matters here
    [[nodiscard]] bool refuses_odd_sides() const;

    void remove(std::initializer_list<std::string_view> names);
    // The output's "-ss" becomes one of the film, and what counted on it goes along.
    void seek_in_film();
    void seek_in_output(); // the other way round
    // In front of all other filters, wherever the film's picture or sound enters the command and isn't copied. False
    // where it doesn't.
    bool add_first(ffmpeg::flow::Kind kind, std::string_view filters);
};

std::vector<std::string> names_of_filters(std::span<ffmpeg::gate::WrittenOption const> options);

// None where the text cannot be read: the gate says why.
std::optional<Command> take_apart(ProposedCommand const& proposed, std::filesystem::path const& film);
// Some arguments cannot be written as a text; the proposal then stays as it is.
void write(Command const& command, std::filesystem::path const& film, ProposedCommand& proposed);

} // namespace aiselkwin_core::jobs::fitting
