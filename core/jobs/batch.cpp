/*
 * Turns one proposed command into a plan with a line for each file it is to run on, and later
 * builds the final command of a single line. plan_batch expands the written names and patterns
 * into entries, has a Planner resolve, check and gate each one, and then lets refuse_conflicts
 * compare the lines with one another. A line that fails keeps its reason and does not stop the
 * others; an error from plan_batch itself ends the whole batch. When a line's turn comes,
 * command_in_turn builds its command anew from the proposal, this time with what is known of the
 * film.
 */
#include "core/jobs/batch.h"

#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/ffmpeg/catalog.h"
#include "core/ffmpeg/run/arguments.h"
#include "core/files.h"
#include "core/jobs/fitting.h"
#include "core/safety.h"
#include "core/unfinished.h"

#include <algorithm>
#include <fmt/format.h>
#include <map>
#include <set>
#include <sys/stat.h>

namespace aiselkwin_core::jobs::batch {

namespace {

namespace fs = std::filesystem;
namespace gate = ffmpeg::gate;

constexpr log::Logger logger{"aiselkwin_core::jobs::batch"};
constexpr std::string_view placeholder = "{name}";

std::string name_of(fs::path const& film) {
    return path_parts::display(path_parts::stem(film).value_or(""));
}

// "*" stands for any characters, "?" for one.
bool matches(std::string_view pattern, std::string_view name) {
    // Greedy with one point of return: on a mismatch the last "*" takes one more character and the
    // rest of the pattern is tried again. "a*c" on "abcbc": the "c" at 2 fits, but the name goes
    // on, so the "*" grows until the "c" at 4 ends both.
    std::size_t p = 0, n = 0;
    std::size_t star = std::string_view::npos, taken = 0; // the last "*", and where what it stands for ends
    while (n < name.size()) {
        // Tested before the plain comparison, because a file name may itself hold a "*", which
        // would otherwise use up the pattern's one as a literal.
        if (p < pattern.size() && pattern[p] == '*') {
            star = p++;
            taken = n;
        } else if (p < pattern.size() && pattern[p] == '?') {
            // Steps by a whole character, not a byte, so that one "?" covers a letter that takes
            // several bytes.
            n += text::character_at(name, n).length;
            ++p;
        } else if (p < pattern.size() && pattern[p] == name[n]) {
            ++n;
            ++p;
        } else if (star != std::string_view::npos) {
            taken += text::character_at(name, taken).length;
            n = taken;
            p = star + 1;
        } else {
            return false;
        }
    }
    // The name is used up; what is left of the pattern may be nothing but "*", which also stands
    // for no characters: "a*" matches "a".
    return pattern.find_first_not_of('*', p) == std::string_view::npos;
}

// What another work is still writing is no film yet.
std::vector<std::string> file_names(fs::path const& folder) {
    std::vector<std::string> names;
    std::error_code error;
    // The error_code forms do not throw: a folder that cannot be opened gives no names, and an
    // error on the way ends the list early.
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
        auto const name = entry->path().filename();
        if (files::is_plain_file(entry->path()) && !unfinished::is_being_written(name.native()))
            names.push_back(path_parts::display(name));
    }
    // The order in which a directory is read is not fixed; sorting gives the plan's lines the same
    // order each time.
    std::ranges::sort(names);
    return names;
}

struct Entry {
    std::string text;
    bool unmatched = false; // a pattern that no file matches
};

// Keeps the order of first mention. A name without wildcards goes in unseen, since Planner::plan
// tests whether it exists; a pattern is expanded here and stays as an entry of its own if it finds
// nothing, so that the user sees a line for it.
std::vector<Entry> entries_of(std::vector<std::string> const& batch, fs::path const& folder) {
    std::vector<Entry> entries;
    auto const add = [&](std::string_view text, bool unmatched = false) {
        // A file named twice, or found by two patterns, gets one line: "a.mp4" and "*.mp4"
        // together give a.mp4 once. A second line would write the same output and both would be
        // refused.
        if (std::ranges::find(entries, text, &Entry::text) == entries.end())
            entries.push_back({std::string(text), unmatched});
    };
    for (auto const& written : batch) {
        auto const pattern = text::trim(written);
        if (pattern.empty()) continue;
        if (pattern.find_first_of("*?") == std::string_view::npos) {
            add(pattern);
            continue;
        }
        bool found = false;
        for (auto const& name : file_names(folder)) {
            // As in a shell, "*.mp4" passes over ".trailer.mp4"; ".*" finds it.
            if (name.starts_with('.') && !pattern.starts_with('.')) continue;
            // Cameras write ".MP4".
            if (!matches(text::ascii_lower(pattern), text::ascii_lower(name))) continue;
            // Lower case serves the comparison alone; the entry keeps the spelling found in the
            // folder.
            add(name);
            found = true;
        }
        if (!found) add(pattern, true);
    }
    return entries;
}

std::string_view why_refused(safety::PathRefusal refusal) {
    switch (refusal) {
    case safety::PathRefusal::NotAllowed:
        return "this file leads outside the video's folder";
    case safety::PathRefusal::LoadedVideo:
        return "this file is the loaded video's own file";
    case safety::PathRefusal::NoName:
        return "this file has no name";
    case safety::PathRefusal::NoVideo:
        break;
    }
    return "no video is loaded, so there is no folder to read";
}

// So that each film may take the subtitles or the sound beside it: "-i {name}.srt".
std::string with_name(std::string const& arguments, std::string_view name) {
    // Split first and filled in afterwards, so that a name with spaces stays within its one
    // argument. plan_batch has already turned down arguments that cannot be split.
    auto parts = ffmpeg::run::split_arguments(arguments).value_or(std::vector<std::string>());
    for (auto& part : parts)
        part = text::replace_all(part, placeholder, name);
    // A name that cannot be written so is refused with its reason.
    return ffmpeg::run::join_arguments(parts).value_or(text::replace_all(arguments, placeholder, name));
}

// The command as one file of the batch gets it.
ProposedCommand command_for(ffmpeg::probe::MediaInfo const& film, fs::path const& output,
                            ProposedCommand command, fs::path const& video) {
    // Shared by planning and running: planning passes a film of which just the path is set,
    // command_in_turn the full MediaInfo. The name is filled in before the fitting, which thus
    // sees the real arguments.
    command.output = output;
    command.action.arguments = with_name(command.action.arguments, name_of(film.path));
    return fitting::fitted(std::move(command), film, video);
}

// The command once for each file, which takes the loaded video's place.
class Planner {
public:
    // Holds references and a view, so all four arguments must outlive the planner; in plan_batch
    // they do.
    Planner(ProposedCommand const& proposed, std::string_view output, fs::path const& video,
            ffmpeg::catalog::Catalog const& catalogue)
        : proposed_(proposed), output_(output), video_(video), catalogue_(catalogue) {}

    // plan() writes the paths into the line as it finds them, so a refused line may still carry
    // its input and output. refuse_conflicts relies on that.
    [[nodiscard]] BatchLine line(Entry const& entry) const {
        BatchLine line{.entry = entry.text};
        auto command = plan(entry, line);
        if (command)
            line.state = *std::move(command);
        else
            line.state = std::move(command).error();
        return line;
    }

private:
    static std::unexpected<Refused> refuse(std::string_view reason) {
        return std::unexpected(Refused{std::string(reason)});
    }

    std::expected<Runnable, Refused> plan(Entry const& entry, BatchLine& line) const {
        if (entry.unmatched) return refuse("no file of the video's folder matches this pattern");
        auto input = safety::resolve_in_folder(video_, entry.text, safety::Folders::OfTheVideo);
        // The loaded video may be one of the batch's files, so for an input this refusal is turned
        // into the video's own path. For the output below it stays a refusal.
        if (!input && input.error() == safety::PathRefusal::LoadedVideo) input = video_;
        if (!input) return refuse(why_refused(input.error()));
        if (!files::is_plain_file(*input)) return refuse("no file of the video's folder has this name");

        // The name comes from the resolved input: with "{name}_small.mp4", holiday.mov writes
        // holiday_small.mp4.
        auto const output = safety::resolve_in_folder(
            video_, text::replace_all(output_, placeholder, name_of(*input)), safety::Folders::AlsoChosen);
        if (!output && output.error() == safety::PathRefusal::LoadedVideo)
            return refuse("its output is the loaded video's own file");
        if (!output) return refuse(why_refused(output.error()));
        // Set before the remaining checks, so that a line refused below still counts when the
        // lines are compared.
        line.input = *input;
        line.output = *output;
        if (safety::same_path(*input, *output)) return refuse("its output is the very file it reads");

        auto command =
            TRY(pass_gate(command_for({.path = *input}, *output, proposed_, video_), *input, catalogue_));
        std::error_code error;
        // Any error while looking counts as "not there" instead of throwing. Outputs of another
        // kind than Single are not looked up and never count as replacing.
        bool const replaces = command.output_kind == gate::OutputKind::Single && fs::exists(*output, error);
        return Runnable{std::move(command), replaces};
    }

    ProposedCommand const& proposed_;
    std::string_view output_;
    fs::path const& video_;
    ffmpeg::catalog::Catalog const& catalogue_;
};

// Equal for two paths that lead to one file, or would. Letter case counts where the disk says so.
std::string identity(fs::path const& path) {
    struct stat status {};
    // An existing file is known by device and inode, so links to it and other spellings of its
    // path give the same text. A file still to be written has neither and is compared by its
    // resolved path.
    if (stat(path.c_str(), &status) == 0) return fmt::format("{}:{}", status.st_dev, status.st_ino);
    std::error_code error;
    auto const real = fs::weakly_canonical(path, error);
    return error ? path_parts::folded(path).native() : real.native();
}

void refuse_conflicts(BatchPlan& plan) {
    std::set<std::string> inputs;
    std::map<std::string, int> outputs;
    // Collects from refused lines too, and finishes before any state changes: each line is then
    // judged against the whole batch, whatever its place in it.
    for (auto const& line : plan) {
        if (line.input) inputs.insert(identity(*line.input));
        if (line.output) ++outputs[identity(*line.output)];
    }
    for (auto& line : plan) {
        if (!line.runnable()) continue;
        // A runnable line has both paths, since plan() sets them before it can succeed. With
        // "{name}.mkv", a.mov and a.mp4 both lead to a.mkv: the count is 2 and both lines are
        // refused, not just the second.
        auto const output = identity(*line.output);
        if (inputs.contains(output))
            line.state = Refused{"its output is one of the batch's own files"};
        else if (outputs[output] > 1)
            line.state = Refused{"another line of the batch writes the same file"};
    }
}

} // namespace

std::expected<BatchPlan, std::string> plan_batch(ProposedCommand const& command, fs::path const& video,
                                                 ffmpeg::catalog::Catalog const& catalogue) {
    auto const& action = command.action;
    auto const folder = path_parts::parent(video);
    auto const entries = entries_of(action.batch, folder.value_or(""));
    if (entries.empty()) return std::unexpected("the batch names no file");
    if (!folder) return std::unexpected("the video has no folder to read the batch in");
    // Tested once for the whole batch, as with_name would go on with an empty list if the split
    // failed.
    if (auto const arguments = ffmpeg::run::split_arguments(action.arguments); !arguments)
        return std::unexpected("the arguments cannot be read: " + ffmpeg::run::text_of(arguments.error()));
    auto const output = text::trim(action.output);
    // Without the placeholder each entry would lead to the same output.
    if (!output.contains(placeholder))
        return std::unexpected("a batch's output must hold {name}, the entry's name without its extension");

    Planner const planner(command, output, video, catalogue);
    BatchPlan plan;
    for (auto const& entry : entries)
        plan.push_back(planner.line(entry));
    refuse_conflicts(plan);
    logger.info("ffmpeg batch: {} file(s), {} runnable", plan.size(),
                std::ranges::count_if(plan, [](auto const& line) { return line.runnable() != nullptr; }));
    return plan;
}

std::expected<gate::PreparedCommand, Refused>
command_in_turn(ProposedCommand const& command, fs::path const& video, BatchLine const& line,
                ffmpeg::probe::MediaInfo const& film, fs::path const& ffmpeg,
                ffmpeg::catalog::Catalog const& catalogue, CancelToken const& cancel) {
    // Starts from the proposal, not from the planned command, because that one was fitted without
    // knowing the film's streams or length. The output path is kept from the plan. The line must
    // be runnable: its pointer is used without a test.
    auto const fitting_one = fitting::begun_in_time(
        command_for(film, line.runnable()->command.output, command, video), film, ffmpeg, cancel);
    // The fitting may have changed the arguments, so the gate has to pass them again before they
    // run.
    auto passed = TRY(pass_gate(fitting_one, film.path, catalogue));
    if (auto reason = fitting::refusal(passed, film)) return std::unexpected(Refused{*std::move(reason)});
    return passed;
}

std::string entry_name(BatchLine const& line) {
    return line.output ? path_parts::display(line.output->filename()) : line.entry;
}

std::vector<BatchJob> runnable_lines(BatchPlan const& plan, std::string_view title) {
    std::vector<BatchJob> jobs;
    for (std::size_t at = 0; at < plan.size(); ++at)
        if (plan[at].runnable())
            jobs.push_back(
                {at, fmt::format("{} · {}", title, entry_name(plan[at])), *plan[at].input, *plan[at].output});
    return jobs;
}

} // namespace aiselkwin_core::jobs::batch
