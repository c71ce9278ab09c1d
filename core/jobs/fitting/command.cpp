#include "core/jobs/fitting/command.h"

#include "core/base/extensions.h"
#include "core/base/timecode.h"
#include "core/ffmpeg/graph.h"
#include "core/ffmpeg/run/arguments.h"

#include <algorithm>
#include <fmt/format.h>
#include <utility>

namespace aiselkwin_core::jobs::fitting {

namespace {

namespace gate = ffmpeg::gate;
namespace reading = ffmpeg::reading;
using media::timecode::format_hms_millis;

using Arguments = std::span<std::string const>;

// Behind the last "-i" and its file everything is the output's.
std::size_t count_of_inputs(Arguments arguments) {
    for (auto at = arguments.size(); at-- > 0;)
        if (arguments[at] == "-i") return std::min(at + 2, arguments.size());
    return 0;
}

// The film may be named as the first input, with a seek of its own or without. The gate takes no other option there.
struct NamedFilm {
    std::size_t arguments = 0;
    Duration start{};
};
NamedFilm named_film(Arguments inputs, std::filesystem::path const& film) {
    auto const names_it = [&](std::size_t at) {
        return inputs.size() >= at + 2 && inputs[at] == "-i" &&
               gate::names_loaded_video(film, inputs[at + 1]);
    };
    if (names_it(0)) return {2};
    if (!names_it(2) || inputs[0] != "-ss") return {};
    auto const start = reading::read_time(inputs[1]);
    return start && !start->negative ? NamedFilm{4, start->size} : NamedFilm{};
}

bool holds_filters_of(Stream stream, Option const& option) {
    bool const of_sound = stream == Stream::Sound;
    return option.value && (option.name == (of_sound ? "-af" : "-vf") ||
                            option.name.starts_with(of_sound ? "-filter:a" : "-filter:v"));
}

// A graph may name what it gets and what it gives: "[in]scale=640:-2[out]".
std::string chained(std::string_view first, std::string_view second) {
    if (second.starts_with('['))
        return fmt::format("{}{};{}", first, second.substr(0, second.find(']') + 1), second);
    if (first.ends_with(']')) return fmt::format("{};{}{}", first, first.substr(first.rfind('[')), second);
    return fmt::format("{},{}", first, second);
}

} // namespace

std::vector<gate::WrittenOption> Command::written() const {
    std::vector<gate::WrittenOption> views;
    for (auto const& [name, value] : options)
        views.push_back({name, value ? std::optional<std::string_view>(*value) : std::nullopt});
    return views;
}

std::vector<std::string> Command::output_arguments() const {
    std::vector<std::string> arguments;
    for (auto const& [name, value] : options) {
        arguments.push_back(name);
        if (value) arguments.push_back(*value);
    }
    return arguments;
}

reading::Stretch Command::stretch() const {
    gate::PreparedCommand read{.input_options = {"-ss", format_hms_millis(start)},
                               .output_options = output_arguments()};
    if (part) read.input_options.insert(read.input_options.end(), {"-t", format_hms_millis(*part)});
    return reading::stretch(read);
}

bool Command::makes_film() const {
    return media::extensions::kind_of_extension(output) == media::MediaKind::Video;
}

void Command::remove(std::initializer_list<std::string_view> names) {
    std::erase_if(options, [&](Option const& option) { return std::ranges::count(names, option.name) > 0; });
}

void Command::seek_in_film() {
    auto const sought = reading::last_time(written(), "-ss").value_or(reading::Time{});
    if (reading::last_time(written(), "-t")) remove({"-to"}); // ffmpeg overlooks it
    remove({"-ss"});
    for (auto& [name, value] : options)
        if (auto const end = name == "-to" && value ? reading::read_time(*value) : std::nullopt) {
            name = "-t";
            value = format_hms_millis(end->size - sought.size);
        }
    start += sought.size;
}

void Command::seek_in_output() {
    if (start.is_zero()) return;
    auto const from = stretch().start;
    remove({"-ss"});
    options.insert(options.begin(), {"-ss", format_hms_millis(from)});
    start = {};
}

void Command::add_filters(Stream stream, Place place, std::string_view filters) {
    bool has_own = false;
    for (auto& option : options) {
        if (!holds_filters_of(stream, option)) continue;
        has_own = true;
        if (option.value->contains(filters)) continue; // a command may be fitted once more
        option.value =
            place == Place::First ? chained(filters, *option.value) : chained(*option.value, filters);
    }
    if (!has_own) options.push_back({stream == Stream::Sound ? "-af" : "-vf", std::string(filters)});
}

std::vector<std::string> names_of_filters(std::span<gate::WrittenOption const> options) {
    std::vector<std::string> names;
    for (auto const& option : options)
        if (reading::holds_graph(option))
            for (auto const& filter : ffmpeg::graph::parse_filtergraph(*option.value))
                names.push_back(filter.name);
    return names;
}

std::optional<Command> take_apart(ProposedCommand const& proposed, std::filesystem::path const& film) {
    auto split = ffmpeg::run::split_arguments(proposed.action.arguments);
    if (!split) return std::nullopt;
    auto const arguments = ffmpeg::run::strip_placeholders(*std::move(split)).arguments;
    auto const inputs = Arguments(arguments).first(count_of_inputs(arguments));
    auto const named = named_film(inputs, film);
    Command command{.start = proposed.start + named.start,
                    .part = proposed.part,
                    .inputs = {inputs.begin() + static_cast<std::ptrdiff_t>(named.arguments), inputs.end()},
                    .options = {},
                    .output = proposed.output,
                    .names_film = named.arguments > 0};
    for (auto const& [name, value] : gate::pair_output_options(Arguments(arguments).subspan(inputs.size())))
        command.options.push_back(
            {std::string(name), value ? std::optional(std::string(*value)) : std::nullopt});
    return command;
}

void write(Command const& command, std::filesystem::path const& film, ProposedCommand& proposed) {
    auto arguments = command.inputs;
    // One that reads the film once more would be taken for the film itself, whose name may be left out. Where the model
    // has left it out, the gate tells which of the two is meant, and refuses "-t 5 -i film.mp4".
    auto const first = std::ranges::find(arguments, "-i");
    if (command.names_film && arguments.end() - first >= 2 && gate::names_loaded_video(film, first[1]))
        arguments.insert(arguments.begin(), {"-i", std::string(first[1])});
    std::ranges::move(command.output_arguments(), std::back_inserter(arguments));
    auto text = ffmpeg::run::join_arguments(arguments);
    if (!text) return;
    proposed.action.arguments = *std::move(text);
    proposed.start = command.start;
    proposed.part = command.part;
}

} // namespace aiselkwin_core::jobs::fitting
