/*
 * Carries out one subtitle edit and reports it in a single result. subtitle_edit_request sorts the
 * paths into inputs and a wished output, and start_subtitle_edit hands the request to a worker.
 * There edit() settles the output path first and then lets the Edit visitor read, change and
 * write, so every operation works towards a path already chosen. Blocks that could not be read
 * don't fail an edit: their number becomes a detail of the result. A cancel is looked at once,
 * before the work begins.
 */
#include "core/base/extensions.h"
#include "core/base/numbers.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/chat/parser.h"
#include "core/i18n.h"
#include "core/jobs/workers.h"
#include "core/safety.h"
#include "core/subtitles/formats.h"
#include "core/subtitles/ops.h"
#include "core/subtitles/timing.h"
#include "core/subtitles/transcript.h"

#include <fmt/format.h>
#include <string>
#include <string_view>
#include <system_error>

namespace aiselkwin_core::jobs {

namespace {

namespace fs = std::filesystem;
namespace ops = subtitles::ops;
using subtitles::SubtitleError;
using subtitles::SubtitleFormat;
using subtitles::transcript::subtitle_kind;

constexpr WorkKind kind{.name = "subtitle_edit"};

// What the edit adds to the name of the new file.
std::string_view tag_of(chat::SubtitleOperation const& operation) {
    return match(
        operation, [](chat::ShiftTimes const&) { return std::string_view(".shift"); },
        [](chat::ChangeFps const&) { return std::string_view(".fps"); },
        [](chat::Convert const&) { return std::string_view(); },
        [](chat::Merge const&) { return std::string_view(".merged"); },
        [](chat::Reencode const&) { return std::string_view(".utf8"); });
}

std::string_view extension_of(SubtitleFormat format) {
    switch (format) {
    case SubtitleFormat::Vtt:
        return "vtt";
    case SubtitleFormat::Ass:
        return "ass";
    case SubtitleFormat::Srt:
        break;
    }
    return "srt";
}

// Every operation but a conversion keeps the input's format, and an input of unknown format counts
// as SRT. A target name that is not recognised falls back to the input's format for the file name
// alone: ops::convert still gets the name as it was written.
SubtitleFormat target_format(SubtitleEditRequest const& request) {
    auto const own = subtitle_kind(request.input).value_or(SubtitleFormat::Srt);
    auto const* const convert = std::get_if<chat::Convert>(&request.operation);
    if (!convert) return own;
    return subtitles::formats::subtitle_format_from_name(convert->target_format).value_or(own);
}

// Builds a name beside the input from stem, tag, number and extension. Shifting film.srt proposes
// film.shift.srt for attempt 0 and film.shift-1.srt for attempt 1. A conversion has no tag, so
// film.srt to VTT starts with film.vtt.
fs::path derived_output(SubtitleEditRequest const& request) {
    auto const stem = path_parts::stem(request.input).value_or("subtitles");
    return ops::free_output(path_parts::parent(request.input).value_or(""), [&](std::uint32_t attempt) {
        auto const number = attempt == 0 ? "" : fmt::format("-{}", attempt);
        return fmt::format("{}{}{}.{}", stem, tag_of(request.operation), number,
                           extension_of(target_format(request)));
    });
}

// Also one whose format is not known: a model may have it re-encoded first.
bool is_subtitle(fs::path const& file) {
    return media::extensions::kind_of_extension(file) == media::MediaKind::Subtitle;
}

// The wish counts only where it does no harm: a new file, whose name fits what will be in it.
fs::path choose_output(SubtitleEditRequest const& request) {
    if (!request.output) return derived_output(request);
    auto const& wish = *request.output;
    std::error_code error;
    bool const is_copy = std::holds_alternative<chat::Reencode>(request.operation);
    // A re-encoded file keeps its format, so its extension must stand for the same kind as the
    // input's. Two unknown kinds compare equal here and pass.
    bool const fits = chat::parser::subtitle_output_fits(wish, request.operation) &&
                      (!is_copy || subtitle_kind(wish) == subtitle_kind(request.input));
    // symlink_status doesn't follow links, so a link whose target is gone still counts as taken.
    // The inputs are compared by path as well, which rules them out even when they are no longer
    // on the disk.
    bool const is_free = !fs::exists(fs::symlink_status(wish, error)) &&
                         !safety::same_path(wish, request.input) &&
                         !(request.second_input && safety::same_path(wish, *request.second_input));
    // A wish that is turned down is no error: the edit goes on under a derived name, and the
    // result carries the path that was used.
    return fits && is_free ? wish : derived_output(request);
}

// The generic last case takes every error without a case of its own, since overload resolution
// prefers an exact non-template match. A new error kind therefore compiles and shows its text_of.
std::string shown_text(SubtitleError const& error) {
    constexpr auto taken = "Action.OutputReplacesInput";
    return match(
        error,
        [](subtitles::UnknownFormat const&) { return std::string(i18n::tr("Action.FileNotSubtitle")); },
        [](subtitles::UnknownTargetFormat const& e) {
            return i18n::tr_args("Action.UnknownSubtitleFormat", {e.name});
        },
        [](subtitles::InvalidFrameRate const& e) {
            return i18n::tr_args("Action.NonPositiveFrameRate",
                                 {numbers::to_text(e.from), numbers::to_text(e.to)});
        },
        [](subtitles::OutputIsInput const&) { return std::string(i18n::tr(taken)); },
        [](subtitles::OutputExists const&) { return std::string(i18n::tr(taken)); },
        [](auto const& other) { return subtitles::text_of(other); });
}

// Each tells what there is to know of the new file: nothing for most.
using Details = std::expected<std::vector<std::string>, SubtitleError>;

// The new file lacks what could not be read.
std::vector<std::string> left_out(std::size_t blocks) {
    if (blocks == 0) return {};
    return {i18n::tr_args("Action.BlocksLeftOut", {std::to_string(blocks)})};
}

// Visitor with one overload for each operation; an error leaves through TRY as the Details' error.
// Shifting and changing the frame rate alter a loaded document and share write(), while the other
// three leave reading and writing to ops. It holds references, so the request and the output path
// must outlive it.
class Edit {
public:
    Edit(SubtitleEditRequest const& request, fs::path const& output) : request_(request), output_(output) {}

    Details operator()(chat::ShiftTimes const& shift) const {
        auto read = TRY(ops::load(request_.input));
        subtitles::timing::shift(read.document, shift.offset_ms);
        return write(read);
    }
    Details operator()(chat::ChangeFps const& rates) const {
        auto read = TRY(ops::load(request_.input));
        // Refused rates leave here before write(), so no file comes of them.
        TRY(subtitles::timing::change_frame_rate(read.document, rates.source_fps, rates.target_fps));
        return write(read);
    }
    Details operator()(chat::Convert const& convert) const {
        return left_out(TRY(ops::convert(request_.input, convert.target_format, output_)));
    }
    Details operator()(chat::Merge const&) const {
        // Dereferenced without a check: edit() has already refused a merge that lacks its second
        // input.
        return left_out(TRY(ops::merge(request_.input, *request_.second_input, output_)));
    }
    Details operator()(chat::Reencode const& encodings) const {
        auto const read = TRY(ops::reencode(request_.input, output_, encodings.source_encoding));
        std::vector details{i18n::tr_args("Action.ReencodeNote", {read})};
        // The wished target encoding is not passed to ops::reencode. It just adds a second detail,
        // which tells the user that it was ignored.
        if (encodings.target_encoding)
            details.push_back(i18n::tr_args("Action.TargetEncodingIgnored", {*encodings.target_encoding}));
        return details;
    }

private:
    [[nodiscard]] Details write(subtitles::ParsedSubtitles const& read) const {
        TRY(ops::write_document(read.document, request_.input, output_));
        // Counted when the input was loaded; these blocks are not in the document that was just
        // written.
        return left_out(read.skipped);
    }
    SubtitleEditRequest const& request_;
    fs::path const& output_;
};

WorkResult edit(SubtitleEditRequest const& request, CancelToken const& cancel) {
    auto const refused = [](std::string_view key) { return failed_result(kind, std::string(i18n::tr(key))); };
    if (cancel.stop_requested()) return refused("Action.SubtitleEditCancelled");
    if (std::holds_alternative<chat::Merge>(request.operation) && !request.second_input)
        return refused("Action.MergeNeedsSecond");
    // Chosen before the visit because Edit keeps a reference to it, and the result names the same
    // path.
    auto const output = choose_output(request);
    auto const details = std::visit(Edit(request, output), request.operation);
    return details ? created_result(kind, output, *details)
                   : failed_result(kind, shown_text(details.error()));
}

} // namespace

// Needs at least one path, as at(0) throws on an empty list. For a merge, the paths a, b, c become
// input, second input and output; for any other operation, b is the wished output and c is
// ignored.
std::expected<SubtitleEditRequest, std::string> subtitle_edit_request(chat::SubtitleEdit const& action,
                                                                      std::vector<fs::path> const& paths) {
    SubtitleEditRequest request{.operation = action.operation, .input = paths.at(0)};
    std::size_t next = 1;
    // A merge with a single path passes through here without a second input; edit() turns it down
    // later with a text of its own.
    if (std::holds_alternative<chat::Merge>(action.operation) && next < paths.size())
        request.second_input = paths[next++];
    // Just the inputs are judged here. An unsuitable output is no reason to refuse, since
    // choose_output replaces it.
    if (!is_subtitle(request.input) || (request.second_input && !is_subtitle(*request.second_input)))
        return std::unexpected(std::string(i18n::tr("Action.FileNotSubtitle")));
    if (next < paths.size()) request.output = paths[next];
    return request;
}

RunningWork start_subtitle_edit(SubtitleEditRequest request, Wake wake) {
    // The callback owns the request, which keeps the references inside Edit valid while the worker
    // runs.
    return start_work(kind, "slk-subtitle", "Action.SubtitleEditNotStarted", std::move(wake),
                      [request = std::move(request)](auto const& messages, auto const& cancel) {
                          messages.send(edit(request, cancel));
                      });
}

} // namespace aiselkwin_core::jobs
