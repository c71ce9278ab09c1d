#pragma once

// Newer versions of the program: looked for once a day by itself, and whenever the user asks. What was found
// shows in the settings' About tab, and as a banner over the main page until the user has dealt with it.

#include "app/gui/ui.h"
#include "app/session/settings_store.h"
#include "core/net/update.h"
#include "core/runtime.h"

#include <optional>
#include <string>
#include <variant>

namespace AiSelkwin::ui::settings {

namespace core = aiselkwin_core;

class Updates {
public:
    // `service` is its address; without one nobody is asked.
    Updates(SettingsStore& store, core::Wake wake, std::string service)
        : store_(&store), service_(std::move(service)), tasks_(std::move(wake)) {}

    [[nodiscard]] bool has_service() const { return !service_.empty(); }
    void check_daily(); // from now on
    void take_in() { tasks_.take_in(); }

    void forget_answer(); // of the last question, once the user looks anew
    void show_card(gui::Ui& card);
    // At the window's top. Gives the height: 0 when there is nothing to offer.
    float show_banner(gui::Ui const& window);

private:
    static constexpr char const* asked_check = "slk-update-now";
    struct NotChecked {};
    struct UpToDate {};
    struct CheckFailed {};
    using Offer = core::update::UpdateOffer;

    void check_now();
    void record(core::update::CheckResult const& result);
    [[nodiscard]] bool checking() const { return tasks_.running(asked_check); }
    void show_banner_row(gui::Ui row, bool long_notes);

    SettingsStore* store_;
    std::string service_;
    std::variant<NotChecked, UpToDate, CheckFailed, Offer> answer_; // to the user's question
    std::optional<Offer> offer_;                                    // in the banner
    bool later_ = false;                                            // nothing more is offered in this run
    bool notes_shown_ = false;
    core::runtime::Tasks tasks_;
};

} // namespace AiSelkwin::ui::settings
