/*
 * Decides the path of the translated file. The requested path is taken as it is when it passes
 * every check in will_do; otherwise default names are tried with a rising number until one is
 * free. Both ways take the extension from the format that was parsed.
 */
#include "core/jobs/translation/output.h"

#include "core/base/path_parts.h"
#include "core/base/text.h"
#include "core/subtitles/ops.h"
#include "core/subtitles/translate.h"

#include <algorithm>
#include <fmt/format.h>
#include <string>

namespace aiselkwin_core::chat::translation {

namespace fs = std::filesystem;
using subtitles::SubtitleFormat;

namespace {

constexpr std::size_t longest_name = 255; // bytes, on every file system that matters here

// The parsed format decides, not the input's name. Only for ASS does the name matter: an input
// ending in ssa keeps that ending.
std::string_view extension_for(fs::path const& input, SubtitleFormat format) {
    switch (format) {
    case SubtitleFormat::Srt:
        return "srt";
    case SubtitleFormat::Vtt:
        return "vtt";
    case SubtitleFormat::Ass:
        break;
    }
    return path_parts::lower_extension(input) == "ssa" ? "ssa" : "ass";
}

bool is_free(fs::path const& path) {
    std::error_code error;
    return !fs::exists(fs::symlink_status(path, error)); // a link that leads nowhere takes the name, too
}

// A bare file name has no parent and means the current folder. Links are resolved so that two
// spellings of one folder compare equal; a folder that cannot be resolved is used as written.
fs::path folder_of(fs::path const& path) {
    auto folder = path_parts::parent(path).value_or("");
    if (folder.empty()) folder = ".";
    std::error_code error;
    auto const resolved = fs::canonical(folder, error);
    return error ? folder : resolved;
}

// Any ".." in the wish is refused, even where it would lead back into the folder.
bool stays_in_input_folder(fs::path const& input, fs::path const& output) {
    return std::ranges::find(output, "..") == output.end() &&
           path_parts::is_inside(folder_of(output), folder_of(input));
}

bool will_do(fs::path const& output, fs::path const& input, SubtitleFormat format) {
    auto const name = path_parts::file_name(output);
    return name && !name->starts_with('.') &&
           path_parts::lower_extension(output) == extension_for(input, format) &&
           stays_in_input_folder(input, output) && is_free(output);
}

} // namespace

std::string default_name(TranslationRequest const& request, SubtitleFormat format, std::uint32_t attempt) {
    auto name = path_parts::stem(request.input).value_or("subtitles");
    // "film.en" loses its "en", so the new language replaces the old one instead of following it.
    // A dot at the very start does not count, or the name would end up empty.
    if (auto const dot = name.rfind('.');
        dot != name.npos && dot > 0 &&
        subtitles::translate::is_language_code(std::string_view(name).substr(dot + 1)))
        name.resize(dot);
    auto const number = attempt > 1 ? "." + std::to_string(attempt) : "";
    auto const ending = fmt::format("{}.{}.{}", number, text::trim(request.target_language),
                                    extension_for(request.input, format));
    // Only the name is shortened, never the ending: ".fr.srt" takes 7 bytes and leaves 248 for the
    // name, ".2.fr.srt" leaves 246. The ending itself must be shorter than the limit, as the
    // subtraction is unsigned.
    return std::string(text::first_bytes(name, longest_name - ending.size())) + ending;
}

fs::path choose_output(TranslationRequest const& request, SubtitleFormat format) {
    if (request.output && will_do(*request.output, request.input, format)) return *request.output;
    // The callback is told how many names came before: 0 gives attempt 1 without a number, 1 gives
    // attempt 2 with ".2".
    return subtitles::ops::free_output(
        path_parts::parent(request.input).value_or(""),
        [&](std::uint32_t earlier) { return default_name(request, format, earlier + 1); });
}

} // namespace aiselkwin_core::chat::translation
