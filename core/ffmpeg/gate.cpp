/*
 * Turns the words of an ffmpeg command that a model wrote into a PreparedCommand, or into the
 * first Refusal met on the way. build_command settles the output first, because the output options
 * are checked against its muxer, and then has a Reader walk the arguments once. At each -i the
 * Reader gives the options collected so far to that input; what still waits at the end belongs to
 * the output. The video's seeks come next, and last the checks that need the whole command. TRY
 * leaves a function with the refusal as soon as a step fails, so later steps can count on earlier
 * ones.
 */
#include "core/ffmpeg/gate.h"

#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/timecode.h"
#include "core/ffmpeg/allow/options.h"
#include "core/ffmpeg/allow/refused_names.h"
#include "core/ffmpeg/catalog.h"
#include "core/ffmpeg/gate/endless.h"
#include "core/ffmpeg/gate/file_names.h"
#include "core/ffmpeg/gate/generator_checks.h"
#include "core/ffmpeg/gate/input_files.h"
#include "core/ffmpeg/gate/option_checks.h"
#include "core/ffmpeg/gate/unseen.h"
#include "core/ffmpeg/reading.h"
#include "core/safety.h"

#include <algorithm>
#include <fmt/format.h>
#include <fmt/ranges.h>

namespace aiselkwin_core::ffmpeg::gate {

namespace {

namespace fs = std::filesystem;
using allow::formats::CounterMode;
using allow::formats::OutputFormat;
using allow::options::OptionPlace;

// Returns a std::unexpected and not a whole result, so that functions with different result types
// can pass it on.
std::unexpected<Refusal> refuse(RefusedKind kind, std::string_view name, std::string detail) {
    return refuse(NotAllowed{kind, std::string(name), std::move(detail)});
}

// What the output's name settles. For a series or parts, "format" is that of each written piece,
// while muxer() names the one that ffmpeg itself is started with.
struct Output {
    OutputKind kind = OutputKind::Single;
    OutputFormat format;
    fs::path path;
    [[nodiscard]] std::string_view muxer() const {
        switch (kind) {
        case OutputKind::PictureSeries:
            return "image2";
        case OutputKind::Parts:
            return "segment";
        case OutputKind::Single:
            break;
        }
        return format.muxer;
    }
};

// None: the name can't be used, because it begins a counter without completing it or its format
// allows no counter. With a complete counter, the format alone decides between parts and a picture
// series.
std::optional<OutputKind> kind_of(OutputFormat const& format, std::string_view file_name) {
    if (!begins_counter(file_name)) return OutputKind::Single;
    if (!has_image_counter(file_name) || format.counter == CounterMode::None) return std::nullopt;
    return format.counter == CounterMode::Parts ? OutputKind::Parts : OutputKind::PictureSeries;
}

// Gives the closest explanation first: the counter, then the reason kept for this very extension,
// and only then the list of extensions that would do.
std::string why_no_format(std::string_view file_name) {
    if (begins_counter(file_name))
        return "a counter is %0Nd (N from 1 to 9), with .png or .jpg for an image series or a container for "
               "parts";
    if (auto const reason = allow::refusal_reason(lowercase_extension(file_name).value_or("")))
        return std::string(*reason);
    std::vector<std::string_view> extensions;
    for (auto const& format : allow::formats::outputs())
        extensions.push_back(format.extension);
    return fmt::format("the output's extension picks its format, one of: {}", fmt::join(extensions, ", "));
}

std::expected<Output, Refusal> read_output(std::string_view written, fs::path const& video) {
    auto const text = TRY(strip_file_scheme(written));
    // As the disk has it: to ffmpeg, a counter may stand before a '\' too. In a folder's name it counts nothing.
    auto const file_name = std::string_view(text).substr(text.rfind('/') + 1);
    if (is_misleading_name(file_name))
        return refuse(
            RefusedKind::Value, "output",
            "the name holds a line break, a control character or a mark that turns the writing direction");

    // An unknown extension and an unusable counter both leave "kind" empty, so one refusal serves
    // both. Past it, "format" is sure to hold a value, which the return below relies on.
    auto const format = allow::formats::output_format(file_name);
    auto const kind = format ? kind_of(*format, file_name) : std::nullopt;
    if (!kind)
        return refuse(RefusedKind::OutputExtension, shown_extension(file_name), why_no_format(file_name));

    // The loaded video as a target has a refusal of its own; whatever else keeps the path from
    // resolving is reported as outside the folders.
    auto const path = safety::resolve_in_folder(video, text, safety::Folders::AlsoChosen);
    if (!path && path.error() == safety::PathRefusal::LoadedVideo) return refuse(WritesInput{"output"});
    if (!path) return refuse(OutsideFolders{"output"});
    return Output{*kind, *format, *path};
}

// The model's own seek and the caller's seek points both pass through here, so one rule holds for
// them. The lookup's result is used unchecked: the table has to keep a row for -ss as an input
// option.
std::expected<void, Refusal> check_seek(std::string const& time, catalog::Catalog const& catalogue) {
    return check_option({"-ss", time}, *allow::options::lookup("-ss", OptionPlace::Input), catalogue);
}

// Takes the arguments one after the other. Options wait until an "-i", or the end, tells whose they are.
class Reader {
public:
    Reader(fs::path const& video, catalog::Catalog const& catalogue) : video_(video), catalogue_(catalogue) {}

    // With film.mp4 loaded, "-ss 5 -i film.mp4 -c copy" goes like this: -ss waits with its 5, the
    // -i takes it as the video's fast seek and empties the list, and "-c copy" is left waiting for
    // the output.
    std::expected<void, Refusal> read(std::span<std::string const> arguments) {
        for (std::size_t at = 0; at < arguments.size(); ++at) {
            WrittenOption option{arguments[at], std::nullopt};
            if (TRY(takes_value(option.name))) {
                // The next word is the value even if it looks like an option: in "-ss -i", the
                // "-i" is taken as the time and doesn't open an input.
                if (++at == arguments.size())
                    return refuse(RefusedKind::Value, shown_name(option.name), "the option needs a value");
                option.value = arguments[at];
            }
            // Reading the value in the next line relies on the option table saying that -i takes
            // one.
            bool const names_input = allow::options::base_name(option.name) == "-i";
            bool const names_video = names_input && names_loaded_video(video_, *option.value);
            // The loaded video's name may hold such marks; the advice to rename is for other
            // files.
            if (!names_video) TRY(check_seen(option));
            if (!names_input) {
                pending.push_back(option);
                continue;
            }
            // Only the first -i can stand for the loaded video. After "-i logo.png", an "-i
            // film.mp4" is a further input, even if film.mp4 is the loaded video. The rest handed
            // to is_second_look begins behind this -i's value.
            bool const is_video = names_video && option.name == "-i" && !input_seen_ &&
                                  !is_second_look(arguments.subspan(at + 1));
            TRY(is_video ? read_video_input() : read_extra_input(option));
            input_seen_ = true;
            // Input options count for a single -i. Left in the list, they would be applied to the
            // next input or to the output as well.
            pending.clear();
        }
        return {};
    }

    std::vector<WrittenOption> pending; // in the end, the output's
    std::vector<ExtraInput> extra_inputs;
    std::optional<std::string> fast_seek; // the model's own "-ss" in front of the loaded video's "-i"

private:
    // Whether the next argument is the option's value, whatever it looks like.
    static std::expected<bool, Refusal> takes_value(std::string_view written) {
        // A lone "-" is refused as a stray word too.
        if (written.size() < 2 || !written.starts_with('-')) return refuse(StrayArgument{});
        auto const name = allow::options::base_name(written);
        if (name == "-y") return refuse(Overwrite{});
        auto const rows = allow::options::all();
        // Whether an input or the output follows isn't known yet, so the first row of that name
        // decides. If an option has several rows, they must agree on taking a value, or the walk
        // would mistake values for options.
        auto const row = std::ranges::find(rows, name, &allow::options::OptionSpec::name);
        if (row == rows.end()) return refuse(misplaced_option(written, OptionPlace::Output));
        return row->takes_value();
    }

    // The user reads on the card what is going to run.
    static std::expected<void, Refusal> check_seen(WrittenOption const& option) {
        if (!holds_unseen(option.value.value_or(""))) return {};
        return refuse(RefusedKind::Value, shown_name(option.name),
                      "it holds a control character, the end of a line or a mark that turns the writing "
                      "direction: leave that out; another file with such a name has to be renamed first");
    }

    // "-itsoffset -0.5 -i film.mp4 -map 0:v -map 1:a" reckons with the "-i" that the program adds before it.
    [[nodiscard]] bool is_second_look(std::span<std::string const> rest) const {
        auto const options = pair_output_options(rest);
        auto const maps_it = [](WrittenOption const& option) {
            auto const map =
                option.name == "-map" ? reading::read_map(option.value.value_or("")) : std::nullopt;
            return map && map->input == 1;
        };
        // All three must hold: something other than -ss waits, no further -i follows, and a -map
        // asks for input 1. In the example, -itsoffset waits and "-map 1:a" asks for input 1, so
        // the film is read as an extra input. Without that map, read_video_input would refuse the
        // -itsoffset.
        return std::ranges::any_of(pending, [](auto const& option) { return option.name != "-ss"; }) &&
               std::ranges::none_of(options, [](auto const& option) { return option.name == "-i"; }) &&
               std::ranges::any_of(options, maps_it);
    }

    std::expected<void, Refusal> read_video_input() {
        if (pending.empty()) return {};
        if (pending.size() > 1 || pending[0].name != "-ss") {
            // If several -ss are all that waits, there is no other option to name, and the refusal
            // shows the last of them.
            auto const other =
                std::ranges::find_if(pending, [](auto const& option) { return option.name != "-ss"; });
            // For "-stream_loop 2 -i film.mp4", the advice opens film.mp4 plainly and then again
            // behind "-stream_loop 2". Read back, the first -i is the loaded video and the second
            // an extra input, which takes the loop along.
            if (pending[0].name == "-stream_loop")
                return refuse(
                    RefusedKind::Option, "-stream_loop",
                    fmt::format("only a further input can repeat, so open the video once more: -i \"{0}\" "
                                "-stream_loop {1} -i \"{0}\" -map 1 -dn -c copy",
                                path_parts::display(video_.filename()), pending[0].value.value_or("1")));
            return refuse(
                RefusedKind::Option, shown_name((other == pending.end() ? pending.back() : *other).name),
                "the loaded video takes one input option, -ss <time>, right before its -i (a fast seek); "
                "write every other option after the last -i");
        }
        TRY(check_seek(*pending[0].value, catalogue_));
        // Stricter than the option's own rule: what check_seek lets through is still refused if it
        // isn't a plain time.
        if (!media::timecode::parse_ms(*pending[0].value))
            return refuse(
                RefusedKind::Value, "-ss",
                "expected a time from the video's start such as 90, 1.5 or 00:01:30, without a sign nor a "
                "unit");
        fast_seek = *pending[0].value;
        return {};
    }

    std::expected<void, Refusal> read_extra_input(WrittenOption const& input) {
        // The waiting options come first, because they tell whether the -i's value is a
        // generator's text or a file's name.
        auto const side = TRY(check_option_list(pending, OptionPlace::Input, video_, catalogue_));
        auto const* const row = allow::options::lookup(input.name, OptionPlace::Input);
        if (row == nullptr) return refuse(misplaced_option(input.name, OptionPlace::Input));
        TRY(check_option(input, *row, catalogue_));
        // The loop option and "bounded" are only carried along here; endless_source judges by them
        // once the command is whole.
        ExtraInput extra{side.arguments, {}, side.loop_option, side.bounded};
        if (side.lavfi) {
            TRY(check_generator(*input.value, catalogue_));
            extra.source = Generator{std::string(*input.value)};
        } else {
            extra.source = TRY(read_file(*input.value));
        }
        extra_inputs.push_back(std::move(extra));
        return {};
    }

    std::expected<InputFile, Refusal> read_file(std::string_view written) const {
        auto const name = TRY(input_name(video_, written));
        auto const allowed = allow::formats::input_extensions();
        auto const extension = lowercase_extension(name).value_or("");
        // Tested before the path is resolved, so a file of the wrong type is refused for its type,
        // wherever it lies.
        if (std::ranges::find(allowed, extension) == allowed.end()) {
            auto const reason = allow::refusal_reason(extension);
            return refuse(RefusedKind::InputExtension, shown_extension(name),
                          reason ? std::string(*reason)
                                 : fmt::format("an extra input is a file of one of these extensions: {}",
                                               fmt::join(allowed, ", ")));
        }
        auto path = TRY(resolve_input(video_, name, "-i"));
        return InputFile{std::move(path), is_image_extension(name)};
    }

    // Both are references: the video's path and the catalogue have to outlive the Reader.
    fs::path const& video_;
    catalog::Catalog const& catalogue_;
    bool input_seen_ = false;
};

// What stands in front of the loaded video: the model's own seek or the caller's, never both.
std::expected<std::vector<std::string>, Refusal>
read_seeks(Reader const& reader, std::span<Duration const> seek_points, catalog::Catalog const& catalogue) {
    std::vector<std::string> options;
    if (reader.fast_seek) {
        if (!seek_points.empty())
            return refuse(
                RefusedKind::Option, "-ss",
                "the program seeks the loaded video itself for this command: write the start as an output "
                "-ss, after the last -i, and leave the video's -i out");
        options = {"-ss", *reader.fast_seek};
    }
    // Each point gives a pair of its own, in the caller's order.
    for (auto const point : seek_points) {
        auto const time = media::timecode::format_hms_millis(point);
        TRY(check_seek(time, catalogue));
        options.insert(options.end(), {"-ss", time});
    }
    // Without a seek in front, -to may stay. With "-ss 60" there, "-to 90" would stop 90 seconds
    // after the seek, at 150 of the video; "-t 30" gives the part from 60 to 90.
    if (options.empty()) return options;
    for (auto const& option : reader.pending)
        if (allow::options::base_name(option.name) == "-to")
            return refuse(
                RefusedKind::Option, "-to",
                "with -ss before the loaded video's -i, -to would count from that seek point, not from "
                "the video's start: give the length with -t");
    return options;
}

// read_output has compared the output with the loaded video only; here it is compared with each
// extra file. Generators have no path and are passed over.
std::expected<void, Refusal> check_whole(PreparedCommand const& command) {
    for (auto const& input : command.extra_inputs)
        if (auto const* const file = std::get_if<InputFile>(&input.source);
            file && safety::same_path(file->path, command.output))
            return refuse(WritesInput{"-i"});
    if (auto part = endless_part(command)) return refuse(EndlessInput{*std::move(part)});
    return {};
}

} // namespace

std::expected<PreparedCommand, Refusal> build_command(std::span<std::string const> arguments,
                                                      fs::path const& video, std::string_view output_text,
                                                      std::span<Duration const> seek_points,
                                                      catalog::Catalog const& catalogue) {
    auto const output = TRY(read_output(output_text, video));
    Reader reader(video, catalogue);
    TRY(reader.read(arguments));
    auto const side =
        TRY(check_option_list(reader.pending, OptionPlace::Output, video, catalogue, output.muxer()));
    auto const input_options = TRY(read_seeks(reader, seek_points, catalogue));
    TRY(check_muxer_carried(output.muxer(), output.format.counter, catalogue));
    // In parts, "segment" does the splitting and the format's own muxer writes each piece, so both
    // are checked.
    if (output.kind == OutputKind::Parts)
        TRY(check_muxer_carried(output.format.muxer, output.format.counter, catalogue));

    PreparedCommand command;
    command.output_kind = output.kind;
    command.input = video;
    command.input_options = input_options;
    // Moved out, so the reader's list mustn't be used after this.
    command.extra_inputs = std::move(reader.extra_inputs);
    command.output_options = side.arguments;
    command.output = output.path;
    command.format = output.format;
    // Has to stay behind the assignments: it reads the extra inputs, the output options and the
    // output's path from the command.
    TRY(check_whole(command));
    return command;
}

} // namespace aiselkwin_core::ffmpeg::gate
