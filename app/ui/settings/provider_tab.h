#pragma once

// Which language model answers: the provider, its key or address, its model, and the local model server. All
// of it is a draft until Save.

#include "app/session/settings_store.h"
#include "app/ui/settings/key_field.h"
#include "app/ui/settings/local_server.h"
#include "app/ui/settings/model_picker.h"

#include <map>
#include <optional>
#include <string>

namespace AiSelkwin::ui::settings {

class ProviderTab {
public:
    // `address` stands in the place of the providers' own.
    ProviderTab(KeyField& key, core::Wake const& wake, std::optional<std::string> address)
        : key_(&key), address_(std::move(address)), picker_(wake), server_(wake) {}

    void open(core::settings::Settings const& settings);
    void close();
    void take_in();
    // What a command, or the model, chooses meanwhile takes the place of the draft, but not of the provider that the
    // user has picked, or types a key for on this tab.
    void follow(core::settings::Settings const& settings, bool is_shown);
    void show(gui::Ui& area);
    void ask(gui::Ui const& window) { server_.ask(window, server_wanted()); }
    [[nodiscard]] bool asking() const { return server_.asking(); }

    [[nodiscard]] bool address_is_usable() const;
    void write_to(core::settings::Settings& settings);
    [[nodiscard]] bool key_unavailable() const { return key_->unavailable(*draft_.provider); }
    void finish_by(std::chrono::steady_clock::time_point deadline) { server_.finish_by(deadline); }

private:
    using Provider = core::providers::ProviderEntry;
    struct Choice { // as the settings have it
        std::string provider;
        std::map<std::string, std::string> models;
    };
    struct Draft {
        Choice followed{};
        Provider const* provider = core::providers::catalog::entries().data();
        std::map<std::string, std::string> models; // chosen for each provider
        std::string model;                         // for this one, as typed
        std::string server_address;                // of the local model server
    };
    void keep_model();
    void select(Provider const& provider);
    [[nodiscard]] LocalServer::Wanted server_wanted() const;
    void show_provider(gui::Ui row);
    void show_key_or_address(gui::Ui row);

    KeyField* key_;
    std::optional<std::string> address_;
    Draft draft_;
    ModelPicker picker_;
    LocalServer server_;
};

} // namespace AiSelkwin::ui::settings
