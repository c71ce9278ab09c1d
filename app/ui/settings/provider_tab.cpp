/*
 * Keeps a draft of the provider, its model and the server address, draws the controls that edit
 * it, and copies it to the settings in write_to(). open() must fill the draft before it is shown;
 * from then on show() changes it, and follow() merges in what the settings have become meanwhile.
 * The provider is a pointer into the catalogue's table, so entries are compared by address and
 * turned into a list index by subtraction. The model field holds the text for the current provider
 * only, and keep_model() has to put it back in the map before the provider changes or the draft is
 * saved.
 */
#include "app/ui/settings/provider_tab.h"

#include "app/ui/look/drop_down.h"
#include "app/ui/look/widgets.h"
#include "app/ui/settings/parts.h"
#include "core/base/text.h"
#include "core/i18n.h"
#include "core/providers/base_address.h"

#include <utility>

namespace AiSelkwin::ui::settings {

namespace {

namespace catalog = core::providers::catalog;
using core::i18n::tr;
using core::providers::AddressKind;

} // namespace

void ProviderTab::open(core::settings::Settings const& settings) {
    draft_ = {.followed = {settings.active_provider, settings.provider_models},
              .models = settings.provider_models,
              .server_address = settings.ollama_base_url};
    // An id that the catalogue doesn't know leaves the first entry, which the fresh draft points
    // to by default, so the pointer is never null here.
    if (auto const* const active = catalog::entry_by_id(settings.active_provider)) draft_.provider = active;
    draft_.model = model_of(*draft_.provider, draft_.models);
    picker_.reset();
    server_.open();
}

void ProviderTab::close() {
    draft_ = {};
    picker_.reset();
}

void ProviderTab::take_in() {
    picker_.take_in();
    server_.take_in();
}

void ProviderTab::follow(core::settings::Settings const& settings, bool is_shown) {
    // Compares with what was last seen in the settings, not with the draft, so that only real
    // changes come in. If a:x, b:y was seen and the settings now have a:x, b:z, only b is
    // overwritten, and an unsaved model for a stays.
    if (settings.provider_models != draft_.followed.models) {
        // The typed text goes into the map first, or reading the model back from the map below
        // would lose it.
        keep_model();
        for (auto const& [provider, model] : settings.provider_models) {
            auto const known = draft_.followed.models.find(provider);
            if (known == draft_.followed.models.end() || known->second != model)
                draft_.models[provider] = model;
        }
        draft_.followed.models = settings.provider_models;
        draft_.model = model_of(*draft_.provider, draft_.models);
    }
    // The provider counts as the user's once it differs from the one last followed, or while its
    // key is in use on this tab. In the second case the followed id stays old, so a change in the
    // settings is taken up by a later call, when the key is free.
    bool const is_users =
        draft_.provider->id != draft_.followed.provider || (is_shown && key_->in_use(*draft_.provider));
    if (!is_users && settings.active_provider != draft_.followed.provider) {
        // Noted even for an unknown id, so that the same change isn't handled again at each call.
        draft_.followed.provider = settings.active_provider;
        if (auto const* const chosen = catalog::entry_by_id(settings.active_provider)) select(*chosen);
    }
}

void ProviderTab::keep_model() {
    std::string const id(draft_.provider->id);
    auto const model = core::text::trim(draft_.model);
    // A blank field removes the entry, so that no empty name is filed for the provider.
    if (model.empty())
        draft_.models.erase(id);
    else
        draft_.models[id] = model;
}

void ProviderTab::select(Provider const& provider) {
    if (&provider == draft_.provider) return;
    // Has to run while the draft still points to the old provider, or the old model would be filed
    // under the new one's id.
    keep_model();
    draft_.provider = &provider;
    draft_.model = model_of(provider, draft_.models);
    picker_.reset();
}

// Nobody is held up by an address that they don't see.
bool ProviderTab::address_is_usable() const {
    return draft_.provider->address != AddressKind::LocalServer ||
           core::providers::parse_base_url(draft_.server_address).has_value();
}

void ProviderTab::write_to(core::settings::Settings& settings) {
    keep_model();
    // An address that can't be parsed leaves the one in the settings as it was. A good one is
    // stored in its parsed form, in the draft as well.
    if (auto address = core::providers::parse_base_url(draft_.server_address))
        settings.ollama_base_url = draft_.server_address = *std::move(address);
    // What was followed is set together with the settings, so that follow() doesn't take the
    // user's own save for a change from elsewhere.
    settings.active_provider = draft_.followed.provider = draft_.provider->id;
    settings.provider_models = draft_.followed.models = draft_.models;
}

void ProviderTab::show(gui::Ui& area) {
    card(area, "provider", [&](gui::Ui& inside) {
        show_provider(row(inside, "provider"));
        show_key_or_address(row(inside, "key"));
        key_page_link(inside, *draft_.provider, label_width + 8);
        if (draft_.provider->key == core::providers::KeyNeed::Optional)
            note(inside, "server", core::i18n::tr_args("Settings.ServerAt", {draft_.provider->base_address}),
                 theme::palette_for(inside.context()).ink_2);
        picker_.show(inside, draft_.model, [&] {
            return whom_to_ask(*draft_.provider, draft_.server_address, address_,
                               key_->key_of(*draft_.provider));
        });
    });
    card(area, "local server", [&](gui::Ui& inside) { server_.show(inside, server_wanted()); });
}

// The other providers' models are not for it to fetch.
LocalServer::Wanted ProviderTab::server_wanted() const {
    bool const chosen = draft_.provider->address == AddressKind::LocalServer;
    return {draft_.server_address, chosen ? draft_.model : ""};
}

void ProviderTab::show_provider(gui::Ui row) {
    auto const all = catalog::entries();
    std::vector<std::string> names;
    for (auto const& entry : all)
        names.emplace_back(entry.name);
    widgets::themed_label(row, tr("Settings.ProviderLabel"), label_width);
    // The distance from the start of the table is the index, which holds only while the draft
    // points into this same table.
    auto const selected = static_cast<std::size_t>(draft_.provider - all.data());
    auto const picked =
        widgets::dropdown_list(row, tr("Settings.ProviderLabel"), selected, names, row.rest().width());
    if (picked) select(all[*picked]);
}

void ProviderTab::show_key_or_address(gui::Ui row) {
    if (draft_.provider->address == AddressKind::LocalServer) {
        widgets::themed_label(row, tr("Settings.OllamaUrl"), label_width);
        gui::Ui field = row.child(row.rest(), "address");
        widgets::text_field(field, draft_.server_address, tr("Settings.OllamaUrl"));
    } else if (takes_key(*draft_.provider)) {
        key_->show(row, *draft_.provider);
    } else {
        widgets::themed_label(row, tr("Settings.ApiKey"), label_width);
        auto const said = core::i18n::tr_args("Settings.NoKeyNeededAt", {draft_.provider->base_address});
        auto const text = row.layout(said, gui::body(14));
        row.painter().text(row.place(text.size()).corner(), text, theme::palette_for(row.context()).ink_1);
    }
}

} // namespace AiSelkwin::ui::settings
