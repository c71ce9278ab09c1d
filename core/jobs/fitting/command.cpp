#include "core/jobs/fitting/command.h"

#include "core/base/extensions.h"
#include "core/base/path_parts.h"
#include "core/base/timecode.h"
#include "core/ffmpeg/allow/encoders.h"
#include "core/ffmpeg/graph.h"
#include "core/ffmpeg/run/arguments.h"

#include <algorithm>
#include <fmt/format.h>
#include <utility>

namespace aiselkwin_core::jobs::fitting {

namespace {

namespace gate = ffmpeg::gate;
namespace reading = ffmpeg::reading;
using ffmpeg::flow::Kind;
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

Duration Command::read_of(Duration film) const {
    return reading::Stretch{start, part}.within(film);
}

bool Command::makes_film() const {
    return media::extensions::kind_of_extension(output) == media::MediaKind::Video;
}

bool Command::copies_picture() const {
    auto const arguments = output_arguments();
    return makes_film() && reading::copies_video(arguments) && reading::keeps_video(arguments);
}

bool Command::times_pictures() const {
    return std::ranges::any_of(options, [](Option const& option) {
        return option.name == "-vsync" || option.name.starts_with("-fps_mode");
    });
}

std::string Command::video_encoder() const {
    constexpr std::string_view of_h264[] = {"mp4", "mov", "mkv"};
    auto const arguments = output_arguments();
    if (std::ranges::count(arguments, "-vn") > 0) return "";
    if (auto const named = reading::video_encoder(arguments))
        return std::string(ffmpeg::allow::encoders::encoder_meant_by(*named));
    return std::ranges::count(of_h264, path_parts::lower_extension(output)) > 0 ? "libx264" : "";
}

bool Command::refuses_odd_sides() const {
    auto const encoder = video_encoder();
    return encoder == "libx264" || encoder == "libx265";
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

bool Command::add_first(Kind kind, std::string_view filters) {
    auto const taken = reading::taken_streams(written()), copied = reading::copied_streams(written());
    auto const made = media::extensions::kind_of_extension(output);
    bool encodes = kind == Kind::Sound ? taken.audio && !copied.audio && made != media::MediaKind::Image
                                       : taken.video && !copied.video && made != media::MediaKind::Audio;
    bool enters = encodes;
    for (auto& option : options) {
        bool const is_own = option.value && reading::holds_filters_of(kind, {option.name, *option.value});
        if (!(is_own && encodes) &&
            !(option.value && reading::holds_complex_graph({option.name, *option.value})))
            continue;
        if (is_own) encodes = false; // the filters have their place
        option.value = ffmpeg::flow::with_first(*option.value, kind, filters);
        enters |= option.value->contains(filters);
    }
    if (encodes) options.push_back({kind == Kind::Sound ? "-af" : "-vf", std::string(filters)});
    return enters;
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
                    .standing = proposed.standing,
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
    proposed.standing = command.standing;
}

} // namespace aiselkwin_core::jobs::fitting
