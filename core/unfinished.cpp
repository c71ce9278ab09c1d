#include "core/unfinished.h"

#include "core/base/numbers.h"
#include "core/base/text.h"
#include "core/platform/child.h"

#include <optional>
#include <unistd.h>

namespace aiselkwin_core::unfinished {

namespace fs = std::filesystem;

namespace {

// "holiday.part-2024-1.mp4" and "wedding.part-20240512-1.mp4" are films of the user's: no program that he starts
// gets so low a number, and none gets one above the kernel's limit.
constexpr pid_t lowest_process = 3000, highest_process = 4'194'304;

// The process in "film.part-4120-0.mp4" or ".film.work-4120-0".
std::optional<pid_t> process_in(std::string_view name, std::string_view marker) {
    auto const at = name.rfind(marker);
    if (at == std::string_view::npos) return std::nullopt;
    auto const parts = text::split_once(name.substr(at + marker.size()), "-");
    if (!parts || !numbers::parse<std::uint32_t>(parts->second.substr(0, parts->second.find('.'))))
        return std::nullopt;
    return numbers::parse<pid_t>(parts->first);
}

// The process in ".film.mp4.4120.7.tmp": a copy that was not finished.
std::optional<pid_t> process_of_copy(std::string_view name) {
    auto const parts = text::split(name, '.');
    if (!name.starts_with('.') || parts.size() < 5 || parts.back() != "tmp") return std::nullopt;
    if (!numbers::parse<std::uint64_t>(parts[parts.size() - 2])) return std::nullopt;
    return numbers::parse<pid_t>(parts[parts.size() - 3]);
}

// Whose unfinished work this is.
std::optional<pid_t> maker_of(std::string_view name, fs::file_type kind) {
    bool const is_file = kind == fs::file_type::regular;
    if (!is_file && (kind != fs::file_type::directory || !name.starts_with('.'))) return std::nullopt;
    auto process = process_in(name, is_file ? ".part-" : ".work-");
    if (!process && !is_file) process = process_in(name, ".transcribe-"); // holds all the sound of a film
    if (!process) process = process_of_copy(name);
    bool const likely = process && *process >= lowest_process && *process <= highest_process;
    return likely || process == getpid() ? process : std::nullopt; // in a container its own number may be low
}

} // namespace

bool is_being_written(std::string_view name, fs::file_type kind) {
    auto const process = maker_of(name, kind);
    return process && platform::is_running(*process);
}

bool is_left_behind(std::string_view name, fs::file_type kind) {
    auto const process = maker_of(name, kind);
    return process && !platform::is_running(*process);
}

} // namespace aiselkwin_core::unfinished
