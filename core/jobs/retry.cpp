/*
 * Decides what follows a failed ffmpeg run: another request to the model, giving up, or neither.
 * next_retry() counts the attempts and has told() word the failure, which for a run that really
 * failed includes a masked excerpt of the error output. The same lookup, failure_key(), serves
 * both the retry decision and the interface texts, so a change in the table of known failures
 * reaches both.
 */
#include "core/jobs/retry.h"

#include "core/base/result.h"
#include "core/base/text.h"
#include "core/ffmpeg/run/arguments.h"
#include "core/i18n.h"
#include "core/jobs/retry/failures.h"
#include "core/jobs/retry/mask_paths.h"

#include <algorithm>
#include <fmt/ranges.h>

namespace aiselkwin_core::jobs::retry {

namespace {

// Counted in characters after masking, not in bytes.
constexpr std::size_t most_characters = 2000;
// asks_again() recognises a request by this beginning and the ending below, so next_retry() has to
// write both unchanged.
constexpr std::string_view beginning = "The FFmpeg command failed: ";
constexpr std::string_view ending = "\nSuggest alternative.";

std::string joined(std::span<std::string const> lines) {
    return fmt::to_string(fmt::join(lines, "\n"));
}

// The order of the table decides, not the order of the output: when "Conversion failed!" is
// printed before "No space left on device", the key is still that of the full disk.
std::optional<std::string_view> failure_key(std::span<std::string const> error_lines) {
    auto const output = joined(error_lines);
    for (auto const& failure : known_failures())
        if (output.contains(failure.message)) return failure.key;
    return std::nullopt;
}

// The end of what ffmpeg printed, without the user's folders.
std::string excerpt(std::span<std::string const> error_lines, std::string_view command,
                    std::optional<std::filesystem::path> const& folder) {
    // A command that cannot be split gives no known paths; the ends of paths are then found by
    // guessing alone.
    auto known = ffmpeg::run::split_arguments(command).value_or(std::vector<std::string>());
    std::erase_if(known, [](std::string const& argument) { return !is_absolute_path(argument); });
    // A folder whose name is not valid UTF-8 is left out, so paths in it are masked like those of
    // other folders.
    bool const is_text = folder && text::is_valid_utf8(folder->native());
    auto const output =
        mask_output(joined(error_lines), is_text ? std::optional(folder->native()) : std::nullopt, known);
    // Cut only after masking: a cut through a path could leave a tail that no longer looks
    // absolute and would pass unmasked.
    if (text::count_characters(output) <= most_characters) return output;
    return "…" + std::string(text::last_characters(output, most_characters));
}

// The unused parameters give both overloads one shape, so that next_retry() can call either from
// one generic lambda.
std::string told(RunRefused const& refused, std::string_view, std::optional<std::filesystem::path> const&) {
    return fmt::format(
        "refused before running: {}\nDo not propose the same command again: change the refused "
        "option or explain the problem to the user.",
        refused.reason);
}

std::string told(RunFailed const& failed, std::string_view command,
                 std::optional<std::filesystem::path> const& folder) {
    auto text = failed.text;
    auto const output = excerpt(failed.error_lines, command, folder);
    if (!text::trim(output).empty()) text += "\nffmpeg error output (end):\n" + output;
    // Lines without a known message leave the interface nothing to explain, so the model is asked
    // to name the cause. With no lines at all there is nothing to explain it from.
    if (!failed.error_lines.empty() && !failure_key(failed.error_lines))
        text += fmt::format("\nName the cause in one sentence, in {}.",
                            i18n::tr(i18n::facts_of(i18n::language()).name_key));
    return text;
}

// Another command would meet the same disk, full or gone.
bool is_for_the_user(RunFailure const& failure) {
    // A refusal has no error lines and so no key; an empty optional equals neither text below.
    auto const* const failed = std::get_if<RunFailed>(&failure);
    auto const key = failed ? failure_key(failed->error_lines) : std::nullopt;
    return key == "FfmpegError.NoSpace" || key == "FfmpegError.Disconnected";
}

} // namespace

RetryDecision next_retry(Attempts attempts, RunFailure const& failure, std::string_view command,
                         std::optional<std::filesystem::path> const& folder) {
    auto const again = [&](auto const& reason) -> RetryDecision {
        // Comes before the count, so a full disk gives NoRetry even when the attempts are used up.
        // With a limit of 3, made = 0, 1, 2 give retries numbered 1, 2, 3, and made = 3 gives
        // GaveUp.
        if (attempts.limit == 0 || is_for_the_user(failure)) return NoRetry{};
        if (attempts.made >= attempts.limit) return GaveUp{attempts.limit};
        return Retry{fmt::format("{}{}\nOriginal: {}{}", beginning, told(reason, command, folder),
                                 text::trim(command), ending),
                     {static_cast<std::uint8_t>(attempts.made + 1), attempts.limit}};
    };
    return match(failure, again);
}

bool asks_again(std::string_view text) {
    return text.starts_with(beginning) && text.ends_with(ending);
}

std::string gave_up_notice(std::uint8_t limit) {
    return i18n::tr_args("Chat.RetryGaveUp", {std::to_string(limit)});
}

std::string_view failure_text(std::span<std::string const> error_lines) {
    return i18n::tr(failure_key(error_lines).value_or("Card.FailedUnknown"));
}

std::string failure_text(ffmpeg::run::RunError const& error) {
    return match(
        error, [](ffmpeg::run::WasCancelled) { return std::string(i18n::tr("Action.FfmpegCancelled")); },
        [](ffmpeg::run::OutputExists) { return std::string(i18n::tr("Action.OutputExists")); },
        [](ffmpeg::run::Spawn const& spawn) {
            return i18n::tr_args("Action.FfmpegNotStarted", {spawn.error.text});
        },
        [](ffmpeg::run::OutOfMemory) { return std::string(i18n::tr("FfmpegError.OutOfMemory")); },
        [](ffmpeg::run::Failed const& failed) {
            auto const key = failure_key(failed.lines);
            // "Conversion failed!" says no more than that it failed, so it gets the same general
            // text as an unknown failure.
            bool const names_cause = key && key != "FfmpegError.ConversionFailed";
            return std::string(i18n::tr(names_cause ? *key : "Action.FfmpegFailed"));
        },
        [](auto const& other) { return text_of(other); });
}

} // namespace aiselkwin_core::jobs::retry
