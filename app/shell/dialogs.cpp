/*
 * Keeps one pending answer for each purpose: start() asks, and take_in() hands a chosen path to
 * the function that came with the question.
 */
#include "app/shell/dialogs.h"

#include <utility>
#include <vector>

namespace AiSelkwin::shell {

void Dialogs::start(std::string const& purpose, platform::dialogs::Question const& question, Then then) {
    if (!open_.contains(purpose)) open_[purpose] = {ask_(question, wake_), std::move(then)};
}

void Dialogs::take_in() {
    std::vector<std::pair<Then, std::filesystem::path>> chosen; // called last: they may start dialogs
    for (auto dialog = open_.begin(); dialog != open_.end();) {
        auto& [answer, then] = dialog->second;
        auto choice = answer.try_receive();
        // Only Nothing::Yet keeps the entry. A cancelled or failed dialog is erased without a
        // call, and its purpose is free again.
        if (!choice && choice.error() == aiselkwin_core::Nothing::Yet) {
            ++dialog;
            continue;
        }
        if (choice && *choice) chosen.emplace_back(std::move(then), **choice);
        dialog = open_.erase(dialog);
    }
    for (auto const& [then, path] : chosen)
        then(path);
}

} // namespace AiSelkwin::shell
