#pragma once

// Asks the maker's web site whether a newer version has been published, at most once a day by itself, and
// decides what the banner offers. An answer never does more than show a text and a link to the maker.

#include "core/base/cancel.h"
#include "core/net/client.h"

#include <chrono>
#include <cstdint>
#include <expected>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace aiselkwin_core::update {

struct Changelog {
    std::string version; // the notes belong to it
    std::string text;
};

// What the service answers.
struct Release {
    std::string latest_version;
    bool update_available = false;
    std::optional<Changelog> changelog;
    std::optional<std::string> blog_page_url;
    std::optional<std::string> download_url;
};

struct NoRelease {}; // the service knows the program, and no published version of it
struct Http {
    std::uint16_t status;
};
struct Timeout {};
struct Network {
    std::string detail;
};
struct Unreadable {};
using UpdateError = std::variant<NoRelease, Http, Timeout, Network, Unreadable>;
std::string text_of(UpdateError const& error); // for the log: "Http(503)"

using CheckResult = std::expected<Release, UpdateError>;

// `base` is the web site; `lang` the two-letter code of the interface's language.
[[nodiscard]] std::expected<net::Url, net::UrlError>
update_query(std::string_view base, std::string_view running_version, std::string_view lang);
[[nodiscard]] CheckResult fetch_release(net::client::HttpClient const& client, std::string_view base,
                                        std::string_view running_version, std::string_view lang,
                                        std::chrono::milliseconds time_limit, CancelToken const& token);

// Both callbacks run on the thread of the loop.
struct CheckLoop {
    std::chrono::milliseconds initial_delay;
    std::function<bool()> should_check;
    std::function<void(CheckResult const&)> on_result;
    std::string running_version;
    std::string base; // the web site to ask
};
// Returns only by throwing Cancelled.
[[noreturn]] void check_loop(CheckLoop const& loop, CancelToken const& token);
// Logs how a check went and says how long to wait for the next.
std::chrono::seconds log_result(CheckResult const& result, std::string_view running_version);

// "v2.0.37" and "2.1+build.7" are versions; "2.1.0-beta" is none.
std::optional<std::vector<std::uint64_t>> parse_version(std::string_view text);
bool is_newer(std::string_view candidate, std::string_view reference);

std::optional<std::string> changelog_for_latest(Release const& release);
// The address as it will be opened; none unless it is https and on the maker's domain.
std::optional<std::string> checked_link(std::string_view text);

struct UpdateOffer {
    std::string version;
    std::optional<std::string> changelog;
    std::optional<std::string> link;
};
std::optional<UpdateOffer> banner_offer(Release const& release, std::string_view running_version,
                                        std::optional<std::string> const& dismissed_version);

} // namespace aiselkwin_core::update
