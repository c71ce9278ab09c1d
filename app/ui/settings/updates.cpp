/*
 * Asks the update service in two ways: a background loop that check_daily() starts, and a single
 * question from check_now(). Both hand their result to record(), which stores the day and may put
 * an offer in the banner; check_now() also sets the answer for the card. The tasks work on copies
 * of the service address and settings, and the store and members are changed only in the callbacks
 * that receive the results.
 */
#include "app/ui/settings/updates.h"

#include "core/base/local_time.h"
#include "core/base/log.h"
#include "core/version.h"

#include <chrono>

namespace AiSelkwin::ui::settings {

namespace {

using core::update::CheckResult;

constexpr core::log::Logger logger{"AiSelkwin::ui::about_view"};
constexpr auto after_start = std::chrono::seconds(10);
constexpr auto longest_check = std::chrono::seconds(5);

// Year, month and day as text, which is the form kept in the settings, so that two days can be
// compared as strings.
std::string today() {
    return core::local_time(std::chrono::system_clock::now(), "%Y-%m-%d");
}

// That there is no release is an answer too, and settles the day. Other errors don't, so the daily
// loop may try again.
bool is_answer(CheckResult const& result) {
    return result || std::holds_alternative<core::update::NoRelease>(result.error());
}

} // namespace

void Updates::check_daily() {
    if (service_.empty()) return;
    tasks_.start<CheckResult>(
        "slk-update",
        [service = service_, last = store_->now().update_last_checked.value_or("")](
            core::CancelToken const& token, core::Sender<CheckResult> const& found) mutable {
            core::update::check_loop({.initial_delay = after_start,
                                      .should_check = [&] { return last != today(); },
                                      .on_result =
                                          [&](CheckResult const& result) {
                                              // Set only after an answer: from then until the date
                                              // changes, should_check says no.
                                              if (is_answer(result)) last = today();
                                              found.send(result);
                                          },
                                      .running_version = std::string(core::program_version),
                                      .base = service},
                                     token);
        },
        [this](CheckResult const& result) { record(result); }, [](auto const&) {});
}

// What any check tells, whoever asked.
void Updates::record(CheckResult const& result) {
    if (!is_answer(result)) return;
    store_->change([](auto& settings) { settings.update_last_checked = today(); });
    // Comes after the day is stored, so that checks still count when the user wants no more offers
    // in this run.
    if (!result || later_) return;
    auto offer =
        core::update::banner_offer(*result, core::program_version, store_->now().update_dismissed_version);
    if (!offer) return;
    // Another version starts with its notes folded; finding the same one again leaves them as the
    // user had them.
    if (!offer_ || offer_->version != offer->version) notes_shown_ = false;
    offer_ = std::move(offer);
}

void Updates::forget_answer() {
    if (!checking()) answer_ = NotChecked{};
}

void Updates::check_now() {
    tasks_.start(
        asked_check,
        [service = service_,
         language = store_->now().language](core::CancelToken const& token) -> CheckResult {
            if (service.empty()) return std::unexpected(core::update::Network{"no service is set"});
            auto const client = core::net::client::shared_client();
            if (!client) return std::unexpected(core::update::Network{text_of(client.error())});
            return core::update::fetch_release(*client, service, core::program_version, language,
                                               longest_check, token);
        },
        [this](std::optional<CheckResult> result) {
            // Failure is assumed first, so that each early return below leaves it standing.
            answer_ = CheckFailed{};
            if (!result) return;
            if (*result)
                logger.info("manual update check: {} is the latest version", (*result)->latest_version);
            else
                logger.info("manual update check failed ({})", text_of(result->error()));
            record(*result);
            if (!is_answer(*result)) return;
            answer_ = UpToDate{};
            // Whoever asks hears also of a version that they chose to ignore.
            auto offer =
                *result ? core::update::banner_offer(**result, core::program_version, {}) : std::nullopt;
            // Replaces "up to date" only when there is something newer to offer.
            if (offer) answer_ = *std::move(offer);
        });
}

} // namespace AiSelkwin::ui::settings
