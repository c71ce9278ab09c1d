#pragma once

// The field for an API key, which several tabs of the settings show. What is typed for a provider is the same
// wherever that is, waits while the user looks at another one, and is a draft until Save.

#include "app/gui/ui.h"
#include "app/ui/settings/api_keys.h"

#include <map>
#include <string>
#include <vector>

namespace AiSelkwin::ui::settings {

class KeyField {
public:
    using Provider = core::providers::ProviderEntry;

    explicit KeyField(ApiKeys& keys) : keys_(&keys) {}

    // With its label, in a row of its own.
    void show(gui::Ui& row, Provider const& provider);
    void forget() { draft_ = {}; } // no typed key stays in memory

    // Of the provider whose field is shown.
    [[nodiscard]] core::SecretText const& key_of(Provider const& provider) const;
    [[nodiscard]] bool unavailable(Provider const& provider) const; // the keyring did not give it

    // A key is typed for it, or is about to be: another provider's field in its place would get the rest.
    [[nodiscard]] bool in_use(Provider const& provider) const;

    [[nodiscard]] std::vector<KeyChange> take_typed();
    void give_back(KeyChange change); // it could not be stored: whoever saves again must not lose it

private:
    struct Draft {
        Provider const* provider = nullptr;
        core::SecretText key{};
        bool asked = false; // the keyring, for the stored one
        bool typed = false;
        bool has_keyboard = false;
        bool shown = false;
        bool unavailable = false;
        std::map<std::string, core::SecretText> typed_for_others{};
    };
    void turn_to(Provider const& provider);
    void read();

    ApiKeys* keys_;
    Draft draft_;
};

} // namespace AiSelkwin::ui::settings
