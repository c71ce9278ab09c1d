/*
 * Lets the user choose a model for a provider and finds out which ones the provider offers. On a
 * click, show gets whom to ask from its caller and hands it to ask, which starts a task under one
 * fixed key. The task calls ask_for_models, and its answer ends in models_ and status_, which the
 * next show draws. A failure goes through status_of to become a text. take_in has to be called
 * regularly for answers to arrive, and reset belongs before a change of provider.
 */
#include "app/ui/settings/model_picker.h"

#include "app/ui/look/drop_down.h"
#include "app/ui/look/widgets.h"
#include "app/ui/settings/api_keys.h"
#include "app/ui/settings/parts.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/i18n.h"
#include "core/providers/base_address.h"

#include <algorithm>
#include <iterator>

namespace AiSelkwin::ui::settings {

namespace {

using core::i18n::tr;
using core::providers::ActiveProvider;
namespace probe = core::providers::probe;

// Used both to measure the two buttons and to draw them. The room left beside the drop-down list
// is right while both uses agree.
constexpr float button_minimum = 90;
// Fetching and testing share this key, so one request of either kind disables both buttons, and
// reset drops whichever is under way.
constexpr char const* asking = "slk-models";

} // namespace

// A stored name of nothing but spaces counts as not chosen: "  " gives the default model. Without
// a default the result is empty, which show_choice displays as not set.
std::string model_of(core::providers::ProviderEntry const& provider,
                     std::map<std::string, std::string> const& chosen) {
    auto const model = chosen.find(std::string(provider.id));
    if (model != chosen.end() && !core::text::trim(model->second).empty()) return model->second;
    return std::string(provider.default_model.value_or(""));
}

std::optional<ActiveProvider> whom_to_ask(core::providers::ProviderEntry const& provider,
                                          std::string_view local_server,
                                          std::optional<std::string> const& address,
                                          core::SecretText const& typed) {
    // The given address wins over the provider's own, so a provider without an address of its own
    // can still be asked if one is given.
    auto const own = core::providers::catalog::base_url_for(provider, local_server);
    if (!own && !address) return std::nullopt;
    // The entry is kept as a pointer to the caller's provider, so it must outlive the result, also
    // while a request that took the result is running.
    return ActiveProvider{.base_url = address.value_or(own.value_or("")),
                          .api_key = takes_key(provider) ? typed_key(provider.id, typed).key : std::nullopt,
                          .entry = &provider};
}

// A client that could not be made is reported as a ProviderError too, so callers handle one kind
// of error for both steps.
ModelList ask_for_models(ActiveProvider const& provider, core::CancelToken const& token) {
    auto const client = core::net::client::shared_client();
    if (!client) return std::unexpected(core::providers::error_from_client(client.error()));
    return core::providers::models::list_models(*client, provider, token);
}

// The last lambda takes every outcome that has none of its own. A new kind of outcome therefore
// compiles without a change here and shows the general failure text.
ModelPicker::Status ModelPicker::status_of(probe::ProbeOutcome const& failure) {
    return core::match(
        failure, [](probe::KeyRefused) { return Status{"Settings.InvalidApiKey"}; },
        [](probe::NoApiKey) { return Status{"Settings.ProbeMissingKey"}; },
        [](probe::Unreachable) { return Status{"Settings.ProbeUnreachable"}; },
        [](probe::RateLimited) { return Status{"Settings.ProbeRateLimited"}; },
        [](probe::Failed const& e) {
            return Status{"Settings.ProbeFailedBecause",
                          core::providers::text_of(e.error, core::i18n::language())};
        },
        [](auto const&) { return Status{"Settings.ProbeFailed"}; });
}

void ModelPicker::take_in() {
    tasks_.take_in();
}

void ModelPicker::reset() {
    // The request goes together with the list, or else a late answer for the former provider would
    // fill the list of the new one.
    tasks_.drop(asking);
    models_.clear();
    status_.reset();
}

// Both texts are kept as views beyond this call, in status_ and in the answer's handler, so they
// must be literals or live as long. The handler also holds `this`: the picker must stay in its
// place while a request is pending.
void ModelPicker::ask(ActiveProvider provider, std::string_view meanwhile, std::string_view then) {
    status_ = Status{meanwhile};
    tasks_.start(
        asking,
        [provider = std::move(provider)](core::CancelToken const& token) {
            // Uses what was moved into the lambda and touches no member of the picker.
            return ask_for_models(provider, token);
        },
        [this, then](std::optional<ModelList> listing) {
            // Two layers can fail: an empty optional means that the task brought no result, an
            // error inside it that the listing failed. Either way the models listed earlier stay
            // on offer.
            if (!listing || !*listing) {
                status_ = listing ? status_of(probe::outcome_from_listing(*listing))
                                  : Status{"Settings.ProbeFailed"};
                return;
            }
            models_.clear();
            std::ranges::transform(**listing, std::back_inserter(models_),
                                   &core::providers::models::ModelInfo::name);
            status_ = Status{then, std::to_string(models_.size()), true};
        });
}

// A model that the provider did not list stands before those that it did.
void ModelPicker::show_choice(gui::Ui& row, std::string& model, float width) {
    // A copy, since the entry put in front below is for display and must not get into models_.
    // With a and b listed and c as the model, the list reads c, a, b, and picking number 2 sets b.
    auto items = models_;
    auto const listed = std::ranges::find(items, model);
    auto selected = static_cast<std::size_t>(listed - items.begin());
    bool const own = listed == items.end();
    if (own) {
        items.insert(items.begin(),
                     core::text::trim(model).empty() ? std::string(tr("Settings.NotSet")) : model);
        selected = 0;
    }
    auto const picked = widgets::dropdown_list(row, tr("Settings.ModelLabel"), selected, items, width);
    // Picking the added entry changes nothing. Without this test, the words for "not set" could
    // become the model's name.
    if (picked && !(own && *picked == 0)) model = items[*picked];
}

void ModelPicker::show(gui::Ui& card, std::string& model,
                       gui::FunctionRef<std::optional<ActiveProvider>()> provider) {
    auto const& palette = theme::palette_for(card.context());
    gui::Ui choice = row(card, "model");
    widgets::themed_label(choice, tr("Settings.ModelLabel"), label_width);
    float const buttons =
        widgets::button_width(card.context(), tr("Settings.Fetch"), button_minimum) +
        widgets::button_width(card.context(), tr("Settings.TestConnection"), button_minimum);
    // With 500 free and buttons of 90 and 110, the list gets 500 - 200 - 16 = 284. In a narrow
    // card it keeps 80.
    show_choice(choice, model, std::max(choice.rest().width() - buttons - 16, 80.f));
    gui::Ui buttons_row =
        choice.child(choice.rest(), "asking", gui::Flow::Right).disabled(tasks_.running(asking));
    bool const fetching = widgets::relief_button(buttons_row, tr("Settings.Fetch"),
                                                 widgets::ButtonKind::Secondary, button_minimum)
                              .clicked;
    bool const testing = widgets::relief_button(buttons_row, tr("Settings.TestConnection"),
                                                widgets::ButtonKind::Secondary, button_minimum)
                             .clicked;
    if (fetching || testing) {
        // The address is worked out on a click, not in each frame. Both buttons send the same
        // request and differ in their texts alone.
        auto whom = provider();
        if (!whom)
            status_ = Status{"Settings.InvalidUrl"};
        else if (fetching)
            ask(*std::move(whom), "Settings.FetchingModels", "Settings.FoundModels");
        else
            ask(*std::move(whom), "Settings.TestingConnection", "Settings.ProbeOk");
    }

    gui::Ui custom = row(card, "custom model");
    widgets::themed_label(custom, tr("Settings.CustomModel"), label_width);
    gui::Ui field = custom.child(custom.rest(), "field");
    // Edits the same string as the drop-down list, so a name typed here that was not listed stands
    // first in that list when it is next drawn.
    widgets::text_field(field, model, tr("Settings.CustomModelHint"));

    note(card, "status", status_ ? core::i18n::tr_args(status_->text, {status_->argument}) : "",
         status_ && status_->good ? palette.ink_1 : palette.ink_3);
}

} // namespace AiSelkwin::ui::settings
