#include "core/ffmpeg/run/hardening.h"

#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/ffmpeg/confined_input.h"
#include "core/ffmpeg/reading.h"
#include "core/ffmpeg/seeking.h"

#include <algorithm>
#include <fmt/format.h>

namespace aiselkwin_core::ffmpeg::run {

namespace {

using Arguments = std::vector<std::string>;

void append(Arguments& arguments, std::span<std::string const> more) {
    arguments.insert(arguments.end(), more.begin(), more.end());
}

void append_extra_input(Arguments& arguments, gate::ExtraInput const& extra) {
    match(
        extra.source,
        [&](gate::Generator const& generator) {
            append(arguments, extra.options);
            append(arguments, std::array<std::string, 6>{"-protocol_whitelist", "file", "-format_whitelist",
                                                         "lavfi", "-i", generator.text});
        },
        [&](gate::InputFile const& file) {
            append(arguments, with_exact_seek(file.path, extra.options));
            append(arguments, file.still_picture ? confined_picture(file.path) : confined_input(file.path));
        });
}

// Only the file name may hold a number pattern; a '%' in a folder's name stands for itself.
std::string numbered_output(std::filesystem::path const& output) {
    auto const folder = path_parts::parent(output);
    auto const name = path_parts::file_name(output);
    if (!folder || !name) return output.native();
    return (std::filesystem::path(text::replace_all(folder->native(), "%", "%%")) / *name).native();
}

void append_output(Arguments& arguments, gate::PreparedCommand const& command,
                   std::filesystem::path const& output) {
    std::string const muxer(command.format.muxer);
    switch (command.output_kind) {
    case gate::OutputKind::Single:
        // Two muxers bear this name, and only the extension chooses the one that takes nothing but sound.
        if (command.format.extension != "mka") append(arguments, std::array<std::string, 2>{"-f", muxer});
        // Only with "-update" is the path no pattern: "a%db/still.png" would become a file in the folder "a1b". But
        // then each picture takes the place of the one before.
        if (muxer == "image2" && output.native().contains('%'))
            append(arguments, std::array<std::string, 4>{"-update", "1", "-frames:v", "1"});
        arguments.push_back(output.native());
        break;
    case gate::OutputKind::PictureSeries:
        append(arguments, std::array<std::string, 3>{"-f", "image2", numbered_output(output)});
        break;
    case gate::OutputKind::Parts:
        append(arguments, std::array<std::string, 5>{"-f", "segment", "-segment_format", muxer,
                                                     numbered_output(output)});
        break;
    }
}

// With "-copyts" an output counts by the file's own clock.
Duration dropped_by(std::span<gate::WrittenOption const> options) {
    auto const start = reading::last_time(options, "-ss");
    bool const is_other = std::ranges::count(options, "-copyts", &gate::WrittenOption::name) > 0;
    return start && !start->negative && !is_other ? start->size : Duration();
}

// Where the film is sought, ffmpeg begins at the key frame before the moment. A copied picture needs what lies between;
// a sound that is copied beside an encoded picture, or alone, would begin that much too early. So would a subtitle, also
// one that is encoded, and all else would wait for it.
bool leaves_lead_in_out(gate::PreparedCommand const& command, std::span<flow::Stream const> made) {
    bool const has_picture = !made.empty() && made.front().kind == flow::Kind::Picture;
    return std::ranges::count(command.input_options, "-ss") > 0 &&
           !(has_picture && reading::copies_video(command.output_options));
}

// Chapters stay at the film's moments. Where those have moved, or another film is seen, they are wrong. And a result that
// a filter ends, as "trim=end=5", would last until the last of them.
bool leaves_out_chapters(std::span<gate::WrittenOption const> options) {
    if (std::ranges::any_of(options, reading::changes_timing)) return true;
    auto const made = reading::made_streams(options);
    if (made.empty()) return false;
    bool const is_ended = made.front().end.value_or(flow::never) < flow::never;
    return made.front().from != "0" || (is_ended && !reading::stretch(options).length);
}

// Copying only the picture or only the sound out of a container that does not describe its streams makes
// ffmpeg stop reading too early to know them; a second output that copies everything to nowhere keeps it
// reading.
bool needs_null_copy(reading::Streams const& used) {
    using enum reading::Use;
    if (used.video != None && used.audio != None) return false;
    return (used.video != None ? used.video : used.audio != None ? used.audio : used.other) == Copied;
}

} // namespace

std::array<std::string, 8> map_args(std::uint32_t input) {
    return {"-map", fmt::format("{}:u", input),  "-map", fmt::format("-{}:s", input),
            "-map", fmt::format("-{}:d", input), "-map", fmt::format("-{}:t", input)};
}

bool wants_usable_map(std::filesystem::path const& path) {
    constexpr std::string_view self_describing[] = {"mkv", "mp4", "m4v", "mov", "mk3d", "webm"};
    auto const extension = path_parts::extension(path);
    return !extension ||
           std::ranges::find(self_describing, text::ascii_lower(*extension)) == std::end(self_describing);
}

std::vector<std::string> null_copy_output(std::span<std::string const> range) {
    Arguments arguments;
    append(arguments, map_args(0));
    append(arguments, range);
    append(arguments, std::array<std::string, 5>{"-c", "copy", "-f", "null", "-"});
    return arguments;
}

std::vector<std::string> harden_args(gate::PreparedCommand const& command,
                                     std::filesystem::path const& output) {
    Arguments arguments;
    auto const options = gate::pair_output_options(command.output_options);
    auto const used = reading::used_streams(options);
    auto const seek = with_exact_seek(command.input, command.input_options,
                                      {.standing = command.standing, .dropped = dropped_by(options)});
    append(arguments,
           command.reel ? confined_reel(command.input, *command.reel) : confined_input(command.input, seek));
    for (auto const& extra : command.extra_inputs)
        append_extra_input(arguments, extra);
    // Packets from before the moment are dropped only when the output asks for it.
    bool const begins_early =
        seek != command.input_options || leaves_lead_in_out(command, reading::made_streams(options));
    if (begins_early && !reading::last_time(options, "-ss"))
        append(arguments, std::array<std::string, 2>{"-ss", "0"});
    if (command.drops_early_subtitles)
        append(arguments, std::array<std::string, 2>{"-bsf:s", "noise=drop=lt(pts\\,0)"});
    // In front of the command's own options, which may choose.
    if (leaves_out_chapters(options)) append(arguments, std::array<std::string, 2>{"-map_chapters", "-1"});
    // While a picture stands the sound runs on, and after ten seconds ffmpeg no longer waits for the next one: what belongs
    // to a later part would end up in this one.
    if (command.output_kind == gate::OutputKind::Parts && command.standing)
        append(arguments, std::array<std::string, 2>{"-max_interleave_delta", "300000000"});
    append(arguments, command.output_options);
    append_output(arguments, command, output);

    if (!wants_usable_map(command.input) || !needs_null_copy(used)) return arguments;
    Arguments range;
    for (auto const& [name, value] : options) {
        if (name != "-t" && name != "-ss" && name != "-to") continue;
        range.emplace_back(name);
        if (value) range.emplace_back(*value);
    }
    append(arguments, null_copy_output(range));
    return arguments;
}

} // namespace aiselkwin_core::ffmpeg::run
