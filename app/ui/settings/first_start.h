#pragma once

// Meets a person who has no model to talk to yet: three steps from the choice of a provider, over its key, to
// the first request. The page fills the window and opens by itself, once, when the start finds no key for the
// chosen provider, or has taken over those of the older edition.

#include "app/gui/ui.h"
#include "app/session/settings_store.h"
#include "app/ui/settings/api_keys.h"
#include "app/ui/settings/model_picker.h"

#include <optional>
#include <string>
#include <vector>

namespace AiSelkwin::ui::settings {

class FirstStart {
public:
    // `provider_address` stands in the place of the providers' own.
    FirstStart(SettingsStore& store, ApiKeys& keys, core::Wake wake,
               std::optional<std::string> provider_address)
        : store_(&store), keys_(&keys), address_(std::move(provider_address)), tasks_(std::move(wake)) {}

    // At the start. The older edition's keys are taken over in any case.
    void look_for_keys(bool may_open);
    [[nodiscard]] bool looking() const { return tasks_.running(looking_for_keys); }
    void take_in() { tasks_.take_in(); }

    [[nodiscard]] bool is_open() const { return page_.has_value(); }
    // What the user wants to ask first, when that ended the page.
    std::optional<std::string> show(gui::Ui const& window);

private:
    static constexpr char const* looking_for_keys = "slk-first-start";
    static constexpr char const* test_task = "slk-first-test";
    using Provider = core::providers::ProviderEntry;
    enum class Step : std::uint8_t { Provider, Key, Examples };
    struct Page {
        Provider const* provider;
        std::vector<Provider const*> imported; // whose keys were taken over
        Step step = Step::Provider;
        core::SecretText key{};
        bool key_shown = false;
        std::vector<std::string> models{}; // that the last test listed
        std::optional<core::providers::probe::ProbeOutcome> outcome{};
        bool saves_when_listed = false;
        bool lacks_model = false;    // the server answered, but has none that can talk
        std::string model{};         // that was saved
        bool gives_keyboard = false; // to the step's first control, once that is shown
        bool by_keyboard = false;    // the user went on without the pointer
    };
    struct Found {
        std::vector<std::string_view> imported;
        bool import_done = false;
        bool has_keys = false;
    };
    void take_found(Found const& found, bool may_open);
    void open(std::vector<std::string_view> const& imported);
    void close();

    void choose(Provider const& provider);
    void forget_test();
    [[nodiscard]] bool testing() const { return tasks_.running(test_task); }
    void test();
    void take_listing(std::optional<ModelList> listing);
    void tell(core::providers::probe::ProbeOutcome outcome);
    void save();
    void keep_listed_model();
    void keep(std::string model);
    void go_on(bool by_keyboard);
    void go_to(Step step);
    void take_keyboard(gui::Ui const& step, gui::Response const& first, bool is_field);

    void show_heading(gui::Ui& page);
    void show_providers(gui::Ui& card);
    void show_key(gui::Ui& card);
    void show_key_row(gui::Ui row);
    std::optional<std::string> show_examples(gui::Ui& card);
    void show_buttons(gui::Ui row);

    SettingsStore* store_;
    ApiKeys* keys_;
    std::optional<std::string> address_;
    std::optional<Page> page_;
    core::runtime::Tasks tasks_;
};

} // namespace AiSelkwin::ui::settings
