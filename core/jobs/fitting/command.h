#pragma once

// A model's command, taken apart: what the rules look at and change.

#include "core/base/duration.h"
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

enum class Stream { Picture, Sound };
enum class Place { First, Last };

struct Command {
    // How ffmpeg reads the film itself, which is always its first input: from where, and how much.
    Duration start;
    std::optional<Duration> part;
    std::vector<std::string> inputs; // the further ones with their options: "-loop", "1", "-i", "logo.png"
    std::vector<Option> options;     // of the output
    std::filesystem::path output;
    bool names_film = false; // also where its name could be left out

    // As the functions of ffmpeg/reading.h take them. The views last until an option changes.
    [[nodiscard]] std::vector<ffmpeg::gate::WrittenOption> written() const;
    [[nodiscard]] std::vector<std::string> output_arguments() const;
    [[nodiscard]] ffmpeg::reading::Stretch stretch() const; // of the film that ends up in the output
    [[nodiscard]] bool makes_film() const;                  // by its name, and neither a sound nor a picture

    void remove(std::initializer_list<std::string_view> names);
    // The output's "-ss" becomes one of the film, and what counted on it goes along.
    void seek_in_film();
    void seek_in_output(); // the other way round
    // In front of the command's own "-vf" or "-af", or behind it, or as one. A "-filter_complex" is left alone: it has
    // names for its streams.
    void add_filters(Stream stream, Place place, std::string_view filters);
};

std::vector<std::string> names_of_filters(std::span<ffmpeg::gate::WrittenOption const> options);

// None where the text cannot be read: the gate says why.
std::optional<Command> take_apart(ProposedCommand const& proposed, std::filesystem::path const& film);
// Some arguments cannot be written as a text; the proposal then stays as it is.
void write(Command const& command, std::filesystem::path const& film, ProposedCommand& proposed);

} // namespace aiselkwin_core::jobs::fitting
