#pragma once

// The choice of a provider's model: from the list that the provider gives when asked, or by any name. Asking
// is also how the connection is tested.

#include "app/gui/ui.h"
#include "core/providers/models.h"
#include "core/runtime.h"

#include <expected>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace AiSelkwin::ui::settings {

namespace core = aiselkwin_core;

// The provider's model in the settings, or else the one that it is usually asked for.
std::string model_of(core::providers::ProviderEntry const& provider,
                     std::map<std::string, std::string> const& chosen);

// None while the address is unusable. `address` stands in the place of the provider's own.
std::optional<core::providers::ActiveProvider> whom_to_ask(core::providers::ProviderEntry const& provider,
                                                           std::string_view local_server,
                                                           std::optional<std::string> const& address,
                                                           core::SecretText const& typed_key);
using ModelList =
    std::expected<std::vector<core::providers::models::ModelInfo>, core::providers::ProviderError>;
ModelList ask_for_models(core::providers::ActiveProvider const& provider, core::CancelToken const& token);

class ModelPicker {
public:
    explicit ModelPicker(core::Wake wake) : tasks_(std::move(wake)) {}

    void take_in();
    void reset(); // for another provider: what was listed, said and asked is forgotten
    // Three rows of a card. `provider` is whom to ask: none while its address is unusable.
    void show(gui::Ui& card, std::string& model,
              gui::FunctionRef<std::optional<core::providers::ActiveProvider>()> provider);

private:
    struct Status {
        std::string_view text;     // the key of an interface text
        std::string argument = {}; // for its {0}
        bool good = false;
    };
    static Status status_of(core::providers::probe::ProbeOutcome const& failure);
    void show_choice(gui::Ui& row, std::string& model, float width);
    // A test of the connection asks for the models too, and offers them. The texts say what happens.
    void ask(core::providers::ActiveProvider provider, std::string_view meanwhile, std::string_view then);

    std::vector<std::string> models_;
    std::optional<Status> status_;
    core::runtime::Tasks tasks_;
};

} // namespace AiSelkwin::ui::settings
