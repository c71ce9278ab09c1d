#pragma once

// The selected rows, by their paths. The first of them is the primary one: renaming is about it alone, and what
// is about all begins with it.

#include <filesystem>
#include <functional>
#include <string>
#include <unordered_set>
#include <vector>

namespace AiSelkwin::ui::files {

class Selection {
public:
    using Path = std::filesystem::path;

    [[nodiscard]] std::vector<Path> const& paths() const { return paths_; }
    [[nodiscard]] Path const* primary() const { return paths_.empty() ? nullptr : &paths_.front(); }
    [[nodiscard]] bool contains(Path const& path) const { return known_.contains(path.native()); }

    void add(Path const& path); // it becomes the primary one
    void remove(Path const& path);
    void turn(Path const& path) { contains(path) ? remove(path) : add(path); }
    void replace_by(std::vector<Path> paths);
    void clear() { replace_by({}); }
    void keep_if(std::function<bool(Path const&)> const& wanted);

private:
    std::vector<Path> paths_;
    std::unordered_set<std::string> known_; // the same paths: thousands of rows may be selected
};

} // namespace AiSelkwin::ui::files
