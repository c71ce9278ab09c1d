/*
 * Paths are compared and rewritten as text; only absolute() may ask the system, for the current
 * directory. Most functions start from components(), which drops empty and "." pieces, so
 * "/a//./b/" and "/a/b" count as the same. Symbolic links are not followed, and ".." is resolved
 * only by folded() and by after_move(), which uses it.
 */
#include "core/base/path_parts.h"

#include "core/base/text.h"

#include <algorithm>
#include <vector>

namespace aiselkwin_core::path_parts {

namespace {

// The pieces are views into the path's own string, so the path must outlive them. The root is a
// piece of its own, which keeps "/a" and "a" apart.
std::vector<std::string_view> components(fs::path const& path) {
    std::vector<std::string_view> parts;
    std::string_view const text = path.native();
    if (text.starts_with('/')) parts.push_back("/");
    for (auto const part : text::split(text, '/'))
        if (!part.empty() && part != ".") parts.push_back(part);
    return parts;
}

// Where the extension's dot stands in a file name; npos without one.
std::size_t dot_of(std::string_view name) {
    std::size_t const dot = name.rfind('.');
    return dot == 0 ? std::string_view::npos : dot;
}

} // namespace

bool same(fs::path const& a, fs::path const& b) {
    return components(a) == components(b);
}

bool is_inside(fs::path const& path, fs::path const& folder) {
    auto const inner = components(path);
    auto const outer = components(folder);
    // The size test must come first, because equal() reads as many inner pieces as outer has.
    // Whole pieces are compared, so "/ab" is not inside "/a"; a path is inside itself.
    return inner.size() >= outer.size() && std::equal(outer.begin(), outer.end(), inner.begin());
}

fs::path folded(fs::path const& path) {
    std::vector<std::string_view> kept;
    for (auto const part : components(path)) {
        // Nothing lies above the root, so "/../a" becomes "/a". Leading ".." pieces of a relative
        // path stay: in "a/../../b" the first removes "a", the second is kept, and the result is
        // "../b".
        if (part == ".." && !kept.empty() && kept.back() == "/") continue;
        if (part == ".." && !kept.empty() && kept.back() != "..")
            kept.pop_back();
        else
            kept.push_back(part);
    }
    fs::path result;
    for (auto const part : kept)
        result /= part;
    return result;
}

fs::path after_move(fs::path const& file, fs::path const& from, fs::path const& to) {
    if (!is_inside(file, from)) return file;
    // Both sides are folded so that spelling does not disturb the relative path: "/a/x/f.mp4"
    // moved from "/a/x/" to "/b" gives "/b/f.mp4". For the moved folder itself the relative path
    // is ".", which the outer folding removes.
    return folded(to / folded(file).lexically_relative(folded(from)));
}

fs::path absolute(fs::path const& path) {
    std::error_code error;
    auto whole = fs::absolute(path, error);
    return error ? path : whole;
}

std::optional<std::string> file_name(fs::path const& path) {
    auto const parts = components(path);
    if (parts.empty() || parts.back() == "/" || parts.back() == "..") return std::nullopt;
    return std::string(parts.back());
}

std::optional<std::string> stem(fs::path const& path) {
    auto name = file_name(path);
    // Without a dot npos loses to the size and the name stays whole; "a.tar.gz" gives "a.tar".
    if (name) name->resize(std::min(name->size(), dot_of(*name)));
    return name;
}

std::optional<std::string> extension(fs::path const& path) {
    auto const name = file_name(path);
    std::size_t const dot = name ? dot_of(*name) : std::string::npos;
    if (dot == std::string::npos) return std::nullopt;
    // "clip." has an empty extension, which differs from having none; lower_extension() makes both
    // "".
    return name->substr(dot + 1);
}

std::string lower_extension(fs::path const& path) {
    return text::to_lower(extension(path).value_or(""));
}

fs::path with_extension(fs::path const& path, std::string_view extension) {
    auto name = stem(path);
    if (!name) return path;
    // The extension comes without its dot, and an empty one removes the old: "a/clip.mkv" becomes
    // "a/clip".
    if (!extension.empty()) (*name += '.') += extension;
    return with_file_name(path, *name);
}

fs::path with_file_name(fs::path const& path, std::string_view name) {
    // Where there is no name to replace, as in "/", the new one is appended.
    return file_name(path) ? parent(path).value_or(fs::path()) / name : path / name;
}

// A single relative name has the empty path as its parent; the root and the empty path have none.
std::optional<fs::path> parent(fs::path const& path) {
    auto parts = components(path);
    if (parts.empty() || parts.back() == "/") return std::nullopt;
    parts.pop_back();
    fs::path result;
    for (auto const part : parts)
        result /= part;
    return result;
}

std::string display(fs::path const& path) {
    return text::with_replacements(path.native());
}

} // namespace aiselkwin_core::path_parts
