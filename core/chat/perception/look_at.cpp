// look_at: shows the model frames of the video, or many small ones on one contact sheet.

#include "core/base/json.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/timecode.h"
#include "core/chat/perception/tools.h"
#include "core/vision/capture.h"

#include <algorithm>
#include <fmt/format.h>
#include <nlohmann/json.hpp>
#include <span>

namespace aiselkwin_core::chat::perception {

namespace {

namespace capture = vision::capture;

using media::timecode::format_hms_millis;
// Frames and contact sheets draw on this one limit, and a sheet counts as one image however many
// tiles it has. After a call that showed 6 frames, 2 images are left: two more frames, two sheets,
// or one of each.
constexpr std::uint64_t most_images = 8;
// In pixels. The captures are made with it and the answer text quotes it, so both must go on using
// this constant, or the model would work out positions in the picture from a wrong width.
constexpr std::uint32_t largest_width = 768;

// The model may look at several in one answer.
std::string name_of(PerceptionContext const& context) {
    return path_parts::display(context.video.filename());
}

// Exactly: what the model sees there it cuts there.
std::vector<std::string> labels_of(std::span<Duration const> instants) {
    // One label for each instant, in the same order: look_at_frames and tile_labels pair them up
    // by index.
    std::vector<std::string> labels;
    std::ranges::transform(instants, std::back_inserter(labels), format_hms_millis);
    return labels;
}

// Empty: a contact sheet is wanted.
OrAnswer<std::vector<Duration>> read_times(PerceptionContext const& context, Json const& arguments) {
    // Stays empty when "times" is missing or null, and also when it is an empty array, so all
    // three lead to a contact sheet.
    std::vector<Duration> instants;
    auto const* const times = json::member(arguments, "times");
    if (!times || times->is_null()) return instants;
    if (!times->is_array())
        return std::unexpected(std::string("error: times must be an array of times like [\"00:01:30\"]"));
    // Tested before any item is read, so a long list is refused as a whole rather than cut short.
    if (times->size() > most_times)
        return std::unexpected(fmt::format("error: at most {} times per call", most_times));
    for (auto const& item : *times) {
        auto const time = time_of(item);
        if (!time) return std::unexpected(std::string("error: each time must be a time like 00:01:30"));
        // range_text also objects to a position exactly at the end, which is let through here. In
        // a video of 90 seconds, 90 is taken and 90.001 is refused. When the duration is not known
        // there is no text, and the time is taken as it is.
        auto beyond = range_text(*time, context.duration, "time");
        if (beyond && *time != context.duration) // the end itself shows the last frame
            return std::unexpected(*std::move(beyond));
        instants.push_back(*time);
    }
    return instants;
}

using Captures = std::vector<std::expected<providers::ChatImage, capture::CaptureError>>;

// Gives one entry for each instant, in order. A frame that fails stays in the list as its error,
// so captures[i] keeps belonging to instants[i] and the other frames are still delivered.
OrAnswer<Captures> capture_frames(PerceptionContext const& context, std::span<Duration const> instants,
                                  CancelToken const& token) {
    Captures captures;
    for (auto const instant : instants) {
        captures.push_back(capture::capture_args(*context.ffmpeg, context.video, instant, largest_width,
                                                 capture::Encoding::Jpeg, token));
        auto const& last = captures.back();
        // Only a cancellation gives up the whole list. Testing after each capture keeps the
        // remaining ones from being started.
        if (!last && std::holds_alternative<capture::WasCancelled>(last.error()))
            return std::unexpected(std::string("error: the capture was cancelled"));
    }
    return captures;
}

// Charges the budget for all the instants, captures them, then gives back what failed. The answer
// carries the frames that succeeded and names the others, so it is an error only when not one
// frame was captured.
OrAnswer<PerceptionAnswer> look_at_frames(PerceptionContext const& context,
                                          std::vector<Duration> const& instants, PerceptionBudget& budget,
                                          CancelToken const& token) {
    // The call must fit as a whole: with 5 images used, 4 instants would make 9, over the limit of
    // 8, so it is refused and nothing is charged or captured.
    if (budget.images + instants.size() > most_images) return std::unexpected(std::string(budget_used_up));
    budget.images += instants.size();
    auto captures = TRY(completed("frame capture thread", "error: the frames could not be captured",
                                  [&] { return capture_frames(context, instants, token); }));

    // Made from the same instants as the captures, so one index serves both in the loop below.
    auto const labels = labels_of(instants);
    std::vector<std::string> shown, failures;
    PerceptionAnswer answer;
    for (std::size_t i = 0; i < captures.size(); ++i) {
        if (captures[i]) {
            shown.push_back(labels[i]);
            answer.images.push_back(
                {fmt::format("{} of {}", labels[i], name_of(context)), *std::move(captures[i])});
        } else
            failures.push_back(
                fmt::format("{}: {}", labels[i], capture::capture_error_text(captures[i].error())));
    }
    // With 6 instants and 2 failures, 4 stay charged. This comes before the test for an empty
    // result, so a call in which each frame failed costs nothing. No more can be given back than
    // was added above, so the count can't wrap below zero.
    budget.images -= failures.size();
    if (shown.empty())
        return std::unexpected(fmt::format("error: no frame captured ({})", fmt::join(failures, "; ")));
    answer.text = fmt::format("{} {} of the video, in order: {}", shown.size(),
                              shown.size() == 1 ? "frame" : "frames", fmt::join(shown, ", "));
    // Who hides something goes by where it is in the picture.
    if (context.width > largest_width)
        answer.text += fmt::format("; {} pixels wide, while the video is {}", largest_width, context.width);
    if (!failures.empty()) answer.text += fmt::format("\nnot captured: {}", fmt::join(failures, "; "));
    return answer;
}

// The middles of equal slices: the first and the last frame of a film tell little.
std::vector<Duration> spread_instants(Duration start, Duration end, std::uint32_t count) {
    std::vector<Duration> instants;
    // From 0 to 60 seconds with a count of 4, the slices are 15 seconds long and the instants 7.5,
    // 22.5, 37.5 and 52.5. The 0.5 puts each in the middle of its slice and also makes the
    // division one of doubles.
    double const length = (end - start).seconds();
    for (std::uint32_t i = 0; i < count; ++i)
        instants.push_back(
            Duration::of_seconds(start.seconds() + length * (i + 0.5) / count).value_or(Duration::longest()));
    return instants;
}

// Counts tiles, rows and columns from 1, along each row first. With 4 columns, index 5 becomes
// tile 6, row 2, col 2. That must stay the order in which the sheet is filled, for the model finds
// the time of a picture only through this list.
std::string tile_labels(std::span<Duration const> instants, std::uint32_t columns) {
    auto const labels = labels_of(instants);
    std::vector<std::string> lines;
    for (std::size_t i = 0; i < labels.size(); ++i)
        lines.push_back(
            fmt::format("tile {} (row {}, col {}): {}", i + 1, i / columns + 1, i % columns + 1, labels[i]));
    return fmt::format("{}", fmt::join(lines, "\n"));
}

// Makes one image of many instants spread over a range. Room in the budget is tested before the
// work, and the image is charged after it.
OrAnswer<PerceptionAnswer> look_at_sheet(PerceptionContext const& context, Json const& arguments,
                                         PerceptionBudget& budget, CancelToken const& token) {
    auto const range = TRY(read_range(arguments, context));
    auto const start = range.start.value_or(Duration());
    auto end = range.end.value_or(context.duration);
    // read_range lets the end lie beyond the video, so it is cut back here. A duration of zero
    // means unknown; taking the smaller value then would turn each end into 0.
    if (!context.duration.is_zero()) end = std::min(end, context.duration);
    // Without an end and a duration, end is 0 at this point. The test below would then blame the
    // order of the times, though what the model has to do is give an end.
    if (!range.end && context.duration.is_zero())
        return std::unexpected(std::string("error: the video's duration is unknown; give end"));
    // Compared only now, because filling in and cutting back the end can bring it to the start or
    // before it.
    if (start >= end) return std::unexpected(std::string(wrong_order));
    if (budget.images >= most_images) return std::unexpected(std::string(budget_used_up));

    std::uint32_t const count = request_count(arguments);
    std::uint32_t columns = 1;
    // Finds the smallest number of columns whose square holds the count, for a sheet close to
    // square. For 10 frames it stops at 4, since 9 is too few; the rows are then (10 + 3) / 4 = 3,
    // rounded up, and two places stay free.
    while (columns * columns < count)
        ++columns;
    std::uint32_t const rows = (count + columns - 1) / columns;
    auto const instants = spread_instants(start, end, count);
    // Turns a capture error into an answer, because completed() hands on what the work returns and
    // itself deals only with exceptions. It may hold the locals by reference, since completed()
    // calls it before returning.
    auto const make = [&]() -> OrAnswer<providers::ChatImage> {
        auto made = capture::contact_sheet(*context.ffmpeg, context.video, instants, columns, token);
        if (!made) return std::unexpected("error: " + capture::capture_error_text(made.error()));
        return *std::move(made);
    };
    auto sheet = TRY(completed("contact sheet thread", "error: the contact sheet could not be made", make));
    // Reached only when the sheet was made: TRY has left the function on an error, so a failed
    // sheet costs nothing.
    ++budget.images;

    PerceptionAnswer answer;
    // Names the range as it was really used, with the defaults filled in and the end cut back,
    // which may differ from what the model asked for.
    answer.text =
        fmt::format("a contact sheet of {} frames from {} to {}, {} columns by {} rows, read left to "
                    "right then top to bottom; 1 image:\n{}",
                    count, format_hms_millis(start), format_hms_millis(end), columns, rows,
                    tile_labels(instants, columns));
    answer.images.push_back({fmt::format("contact sheet {} → {} of {}", format_hms_millis(start),
                                         format_hms_millis(end), name_of(context)),
                             std::move(sheet)});
    return answer;
}

} // namespace

// A list of times decides the way: with at least one in it, the range and the count are not read
// at all. A wrong time ends the call here, before the budget is touched.
OrAnswer<PerceptionAnswer> look_at(PerceptionContext const& context, Json const& arguments,
                                   PerceptionBudget& budget, CancelToken const& token) {
    auto const instants = TRY(read_times(context, arguments));
    return instants.empty() ? look_at_sheet(context, arguments, budget, token)
                            : look_at_frames(context, instants, budget, token);
}

} // namespace aiselkwin_core::chat::perception
