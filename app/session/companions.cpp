/*
 * Keeps the list of companion files for the open film and moves files from pending to included, at
 * the model's request or after a drop. follow brings the list in line with the player: a new film
 * replaces it with the scan that film carries. A drop for a film that is not open yet is put into
 * waiting_, and follow applies it once the player has finished opening. Both ways of including go
 * through include_pending, which decides on each file.
 */
#include "app/session/companions.h"

#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/i18n.h"
#include "core/jobs/checks.h"

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <utility>

namespace AiSelkwin::session {

namespace {

namespace path_parts = core::path_parts;
using core::i18n::tr_args;
using core::media::extensions::include_pending;
using core::media::extensions::Inclusion;

constexpr core::log::Logger logger{"AiSelkwin::actions"};

std::string name_of(std::filesystem::path const& file) {
    return path_parts::display(path_parts::file_name(file).value_or(""));
}

} // namespace

void Companions::follow(PlayerState const& player) {
    if (player.film != film_) {
        // The film object is a new one, yet it stands for the same film, as after reopening. Only
        // then are the earlier inclusions carried over.
        bool const came_back = film_ && core::player::same_film(film_.get(), player.film.get());
        film_ = player.film;
        // The old list is saved as the new one takes its place. If the user had added a file that
        // the fresh scan lists as pending, the loop below includes it again.
        auto const before = std::exchange(scan_, film_ ? film_->beside : FolderScan());
        if (came_back) // what the user has added stays
            for (auto const& name : before.included)
                include_pending(scan_, film_->path(), film_->path().parent_path() / name);
    }
    // While a film opens, the drops stay in waiting_. Afterwards the whole list is emptied,
    // including entries for films other than the one that opened.
    if (waiting_.empty() || player.opening) return;
    for (auto const& [film, file] : std::exchange(waiting_, {})) // the other films never opened
        if (film_ && path_parts::same(film, film_->path())) include_dropped(film, file);
}

// One included file is enough for done. If three are named and one is refused, the text gives the
// count 2, both names and the reason for the third.
core::chat::ActionOutcome Companions::include(std::vector<Path> const& files) {
    if (!film_) return {.text = std::string(core::i18n::tr("Action.NoVideoForCompanions"))};
    if (files.empty()) return {.text = std::string(core::i18n::tr("Action.NoFileNamed"))};
    std::vector<std::string> included, refused;
    for (auto const& file : files) {
        auto const name = name_of(file);
        auto const inclusion = include_pending(scan_, film_->path(), file);
        if (inclusion == Inclusion::Included)
            included.push_back(name);
        else if (inclusion == Inclusion::AlreadyIncluded)
            refused.push_back(fmt::format("\"{}\" is already included", name));
        else
            refused.push_back(fmt::format("\"{}\" is not a pending companion file", name));
    }
    auto const reasons = fmt::format("{}", fmt::join(refused, "; "));
    if (included.empty()) return {.text = tr_args("Action.NothingIncluded", {reasons})};
    auto const count = std::to_string(included.size());
    auto const names = fmt::format("{}", fmt::join(included, ", "));
    if (refused.empty()) return {.done = true, .text = tr_args("Action.FilesIncluded", {count, names})};
    return {.done = true, .text = tr_args("Action.FilesIncludedSomeRefused", {count, names, reasons})};
}

Companions::Dropped Companions::include_dropped(Path const& film, Path const& file) {
    auto const name = name_of(file);
    if (!film_ || !path_parts::same(film, film_->path())) {
        logger.info("chat: companion {} deferred until the folder's scan arrives", name);
        waiting_.push_back({film, file});
        return Dropped::Waits;
    }
    switch (include_pending(scan_, film, file)) {
    case Inclusion::Included:
        logger.info("chat: companion {} included from a drop", name);
        return Dropped::Included;
    // For a drop this counts as success, since the file is where the user wanted it. include,
    // which answers the model, lists the same case among the refusals.
    case Inclusion::AlreadyIncluded:
        logger.info("chat: companion {} was already included", name);
        return Dropped::Included;
    case Inclusion::Refused:
        break;
    }
    logger.warn("chat: the dropped file joins no companion: {}", path_parts::display(file));
    return Dropped::Refused;
}

std::string text_of(Companions::FolderScan const& scan) {
    auto const& [included, pending] = scan;
    return tr_args("Action.FolderRefreshed",
                   {std::to_string(included.size()), core::jobs::format_list(included),
                    std::to_string(pending.size()), core::jobs::format_list(pending)});
}

} // namespace AiSelkwin::session
