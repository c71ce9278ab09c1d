/*
 * Shows one provider's key at a time and keeps typed keys as drafts until take_typed collects
 * them. A change of provider parks the typed key in a map and brings back the one parked for the
 * new provider; the keyring is asked only where nothing is typed.
 */
#include "app/ui/settings/key_field.h"

#include "app/ui/look/widgets.h"
#include "app/ui/settings/parts.h"
#include "core/i18n.h"

#include <utility>

namespace AiSelkwin::ui::settings {

void KeyField::show(gui::Ui& row, Provider const& provider) {
    if (&provider != draft_.provider) turn_to(provider);
    auto const label = core::i18n::tr("Settings.ApiKey");
    widgets::themed_label(row, label, label_width);
    auto const field = key_field(row, draft_.key, draft_.shown, label, 90);
    if (field.changed) {
        draft_.typed = true;
        draft_.unavailable = false;
    }
    draft_.has_keyboard = field.focused;
    read();
}

void KeyField::turn_to(Provider const& provider) {
    auto typed = std::move(draft_.typed_for_others);
    // Parked before the draft is replaced. An untouched key from the keyring is not kept, as it
    // can be read again.
    if (draft_.typed) typed[std::string(draft_.provider->id)] = std::move(draft_.key);
    draft_ = {.provider = &provider};
    if (auto own = typed.extract(std::string(provider.id))) {
        draft_.key = std::move(own.mapped());
        draft_.typed = true;
    }
    draft_.typed_for_others = std::move(typed);
}

// Only once the key is to be seen: a locked keyring then asks for its password, which nobody wants to type
// for having opened the page.
void KeyField::read() {
    // The exchange stands first, so the keyring is asked once for each turn to a provider and not
    // in every frame.
    if (std::exchange(draft_.asked, true) || draft_.typed) return;
    keys_->read(std::string(draft_.provider->id), [this, asked = draft_.provider](ApiKeys::Stored stored) {
        // The answer may come late. It is dropped if the draft was forgotten, shows another
        // provider or has been typed into since.
        if (!draft_.asked || asked != draft_.provider || draft_.typed) return;
        draft_.unavailable = !stored;
        // An answer without a key empties the field and does not count as unavailable.
        if (stored) draft_.key = std::move(*stored).value_or(core::SecretText());
    });
}

core::SecretText const& KeyField::key_of(Provider const& provider) const {
    static core::SecretText const none;
    return &provider == draft_.provider ? draft_.key : none;
}

bool KeyField::unavailable(Provider const& provider) const {
    return &provider == draft_.provider && draft_.unavailable;
}

bool KeyField::in_use(Provider const& provider) const {
    return &provider == draft_.provider && (draft_.has_keyboard || draft_.typed);
}

std::vector<KeyChange> KeyField::take_typed() {
    std::vector<KeyChange> changes;
    if (std::exchange(draft_.typed, false)) changes.push_back(typed_key(draft_.provider->id, draft_.key));
    for (auto const& [provider, key] : std::exchange(draft_.typed_for_others, {}))
        changes.push_back(typed_key(provider, key));
    return changes;
}

void KeyField::give_back(KeyChange change) {
    auto key = std::move(change.key).value_or(core::SecretText());
    if (!draft_.provider || change.provider != draft_.provider->id) {
        // A key typed since then is newer and stays; try_emplace does not overwrite it. The branch
        // below keeps to the same rule.
        draft_.typed_for_others.try_emplace(std::move(change.provider), std::move(key));
    } else if (!draft_.typed) {
        draft_.key = std::move(key);
        draft_.typed = true;
    }
}

} // namespace AiSelkwin::ui::settings
