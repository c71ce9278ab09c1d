/*
 * Puts the user's own entry, model and address back over those an answer has set, until the
 * settings show yet another choice.
 */
#include "app/session/own_provider.h"

namespace AiSelkwin::session {

Choices OwnProvider::choices() const {
    auto choices = settings_();
    auto& now = choices.provider;
    if (!replaced_ || !now) return choices;
    auto const& [own, by] = *replaced_;
    // Without `by`, follow() has not yet seen the answer's choice to compare with.
    bool const user_has_chosen = by && (now->entry != by->entry || now->model != by->model);
    if (user_has_chosen) return choices;
    now->entry = own.entry;
    now->model = own.model;
    now->address = own.address;
    return choices;
}

void OwnProvider::answer_chooses() {
    if (auto own = choices().provider) replaced_ = Replaced{*std::move(own)};
}

void OwnProvider::follow() {
    if (replaced_ && !replaced_->by) replaced_->by = settings_().provider;
}

} // namespace AiSelkwin::session
