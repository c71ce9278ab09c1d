/*
 * Keeps an ordered list and a set of the same paths in step, so that contains() need not search
 * the list.
 */
#include "app/ui/files/selection.h"

#include <algorithm>
#include <utility>

namespace AiSelkwin::ui::files {

void Selection::add(Path const& path) {
    remove(path);
    known_.insert(path.native());
    paths_.push_back(path);
    // Puts the new path first without shifting the others: A, B, C and then D become D, B, C, A.
    std::swap(paths_.front(), paths_.back());
}

void Selection::remove(Path const& path) {
    if (known_.erase(path.native()) > 0) std::erase(paths_, path);
}

void Selection::replace_by(std::vector<Path> paths) {
    paths_ = std::move(paths);
    known_.clear();
    for (auto const& path : paths_)
        known_.insert(path.native());
}

void Selection::keep_if(std::function<bool(Path const&)> const& wanted) {
    auto kept = paths_;
    std::erase_if(kept, [&](Path const& path) { return !wanted(path); });
    if (kept.size() != paths_.size()) replace_by(std::move(kept));
}

} // namespace AiSelkwin::ui::files
