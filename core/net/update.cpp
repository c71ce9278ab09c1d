/*
 * Asks a server for the latest release and turns its answer into an offer for the user.
 * check_loop() runs until something in it throws: whenever should_check() agrees, it sends the
 * query, reads the answer into a Release, logs the result, passes it to on_result() and sleeps for
 * as long as log_result() decided. Errors of the HTTP client are reduced to UpdateError on the
 * way, and the kind of error sets the pace of the next try. banner_offer() is a separate step that
 * decides from a Release whether there is something to show and with which link.
 */
#include "core/net/update.h"

#include "core/addresses.h"
#include "core/base/json.h"
#include "core/base/log.h"
#include "core/base/numbers.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/i18n.h"

#include <algorithm>
#include <fmt/format.h>
#include <nlohmann/json.hpp>

namespace aiselkwin_core::update {

namespace {

constexpr log::Logger logger{"aiselkwin_core::update"};
constexpr std::size_t longest_answer = 65536;
constexpr std::chrono::hours until_tomorrow(24);
constexpr std::chrono::minutes until_next_try(15);
constexpr std::chrono::seconds longest_check(5);

#if defined(__linux__)
constexpr std::string_view platform = "linux";
#elif defined(__APPLE__)
constexpr std::string_view platform = "macos";
#else
// Whatever is neither of the two systems above is reported as this one.
constexpr std::string_view platform = "windows";
#endif
#if defined(__aarch64__)
constexpr std::string_view architecture = "arm64";
#else
constexpr std::string_view architecture = "x64";
#endif

// A member may be absent or null; one of another type makes the whole answer unreadable.
std::expected<std::optional<std::string>, Unreadable> optional_text(Json const& object,
                                                                    std::string_view key) {
    auto const* const value = json::member(object, key);
    if (!value || value->is_null()) return std::nullopt;
    if (!value->is_string()) return std::unexpected(Unreadable{});
    return json::as_text(value);
}

// An absent member is no error: `latestVersion` becomes an empty text, which is_newer() never
// finds newer, and `updateAvailable` keeps the default of Release.
std::expected<Release, Unreadable> read_release(std::string_view text) {
    auto const answer = json::parse(text);
    if (!answer || !answer->is_object()) return std::unexpected(Unreadable{});
    Release release;
    release.latest_version = TRY(optional_text(*answer, "latestVersion")).value_or("");
    release.blog_page_url = TRY(optional_text(*answer, "blogPageUrl"));
    release.download_url = TRY(optional_text(*answer, "downloadUrl"));
    if (auto const* const available = json::member(*answer, "updateAvailable");
        available && !available->is_null()) {
        if (!available->is_boolean()) return std::unexpected(Unreadable{});
        release.update_available = available->get<bool>();
    }
    if (auto const* const changelog = json::member(*answer, "changelog");
        changelog && !changelog->is_null()) {
        if (!changelog->is_object()) return std::unexpected(Unreadable{});
        Changelog notes;
        notes.version = TRY(optional_text(*changelog, "version")).value_or("");
        notes.text = TRY(optional_text(*changelog, "text")).value_or("");
        release.changelog = std::move(notes);
    }
    return release;
}

// A 404 means that nothing is published and, unlike the other errors, makes log_result() wait a
// day. An answer above the client's cap becomes Unreadable, just like one above `longest_answer`.
// Errors without a case of their own go to Network with their text.
UpdateError error_from(net::client::ClientError const& error) {
    namespace client = net::client;
    return match(
        error, [](client::TimedOut const&) -> UpdateError { return Timeout{}; },
        [](client::Status const& e) -> UpdateError {
            if (e.code == 404) return NoRelease{};
            return Http{e.code};
        },
        [](client::RedirectRefused const& e) -> UpdateError { return Http{e.code}; },
        [](client::TooLarge const&) -> UpdateError { return Unreadable{}; },
        [&](auto const&) -> UpdateError { return Network{client::text_of(error)}; });
}

// Readable versions are compared as numbers, so "v2.1" equals "2.1.0"; if either cannot be read,
// the trimmed texts must be equal.
bool same_version(std::string_view a, std::string_view b) {
    if (parse_version(a) && parse_version(b)) return !is_newer(a, b) && !is_newer(b, a);
    return text::trim(a) == text::trim(b);
}

// The language is asked for at each check, so a change made while the program runs reaches the
// next query.
CheckResult check_once(CheckLoop const& loop, CancelToken const& token) {
    auto const client = net::client::shared_client();
    if (!client) return std::unexpected(Network{net::client::text_of(client.error())});
    return fetch_release(*client, loop.base, loop.running_version, i18n::facts_of(i18n::language()).code,
                         longest_check, token);
}

} // namespace

std::string text_of(UpdateError const& error) {
    return match(
        error, [](NoRelease const&) { return std::string("NoRelease"); },
        [](Http const& e) { return fmt::format("Http({})", e.status); },
        [](Timeout const&) { return std::string("Timeout"); },
        [](Network const& e) { return fmt::format("Network({})", text::quoted(e.detail)); },
        [](Unreadable const&) { return std::string("Unreadable"); });
}

std::expected<net::Url, net::UrlError> update_query(std::string_view base, std::string_view running_version,
                                                    std::string_view lang) {
    auto site = text::trim(base);
    // Every slash at the end goes, else the path would begin with more than one.
    while (site.ends_with('/'))
        site.remove_suffix(1);
    auto url = TRY(net::Url::parse(fmt::format("{}/api/updatecheck", site)));
    url.add_query({{{"name", "AiSelkwin"},
                    {"platform", platform},
                    {"architecture", architecture},
                    {"currentVersion", running_version},
                    {"lang", lang}}});
    return url;
}

CheckResult fetch_release(net::client::HttpClient const& client, std::string_view base,
                          std::string_view running_version, std::string_view lang,
                          std::chrono::milliseconds time_limit, CancelToken const& token) {
    auto const url = update_query(base, running_version, lang);
    if (!url) return std::unexpected(Network{"invalid address"});
    // The limit covers reading the body too, not just the wait for the head.
    auto answer = client.send({.url = *url, .overall_timeout = time_limit}, token);
    if (!answer) return std::unexpected(error_from(answer.error()));
    std::string text;
    // Stopping counts as success, so the size has to be tested again afterwards. Exactly 65536
    // bytes pass; with one more the answer is refused and the rest is not read.
    auto const read = net::client::read_answer(
        *answer, std::nullopt,
        [&](std::string_view piece) {
            text += piece;
            return text.size() > longest_answer ? net::client::Reading::Stop : net::client::Reading::GoOn;
        },
        token);
    if (!read) return std::unexpected(error_from(read.error()));
    if (text.size() > longest_answer) return std::unexpected(Unreadable{});
    return TRY(read_release(text));
}

void check_loop(CheckLoop const& loop, CancelToken const& token) {
    sleep_for(loop.initial_delay, token);
    for (;;) {
        // Holds when should_check() says no: it is asked again after 15 minutes, without a request
        // in between.
        std::chrono::seconds wait = until_next_try;
        if (loop.should_check()) {
            auto const result = check_once(loop, token);
            wait = log_result(result, loop.running_version);
            loop.on_result(result);
        }
        sleep_for(wait, token);
    }
}

// Sets the pace as well as writing the log: a day after an answer or when no release exists, 15
// minutes after any other error.
std::chrono::seconds log_result(CheckResult const& result, std::string_view running_version) {
    if (!result && !std::holds_alternative<NoRelease>(result.error())) {
        // The text spells out `until_next_try` and has to change with it.
        logger.info("update check failed ({}), next in 15 min", text_of(result.error()));
        return until_next_try;
    }
    if (!result)
        logger.info("update check: no release published");
    else if (result->update_available && is_newer(result->latest_version, running_version))
        logger.info("update check: {} published", text::trim(result->latest_version));
    else
        logger.info("update check: {} is the latest version", running_version);
    return until_tomorrow;
}

// Takes one to four numbers: " v2.1.0+45" gives 2, 1, 0, while "1.2.3.4.5" gives none, as the
// fifth piece finds four numbers there already.
std::optional<std::vector<std::uint64_t>> parse_version(std::string_view text) {
    text = text::trim(text);
    if (text.starts_with('v') || text.starts_with('V')) text.remove_prefix(1);
    text = text.substr(0, text.find('+')); // the build's own number
    std::vector<std::uint64_t> version;
    for (auto const piece : text::split(text, '.')) {
        auto const number = numbers::parse<std::uint64_t>(piece);
        if (!number || version.size() == 4) return std::nullopt;
        version.push_back(*number);
    }
    return version;
}

// A version that cannot be read is never newer, nor is anything newer than it. The numbers are
// compared from the left, so 2.10 is newer than 2.9, which a comparison of texts would turn round.
bool is_newer(std::string_view candidate, std::string_view reference) {
    auto a = parse_version(candidate);
    auto b = parse_version(reference);
    if (!a || !b) return false;
    a->resize(4); // 2.1 is 2.1.0.0
    b->resize(4);
    return *a > *b;
}

// Notes for another version are held back. The versions are compared as text here, unlike in
// same_version(), so "2.1" and "2.1.0" do not match.
std::optional<std::string> changelog_for_latest(Release const& release) {
    if (!release.changelog || text::trim(release.changelog->version) != text::trim(release.latest_version))
        return std::nullopt;
    auto const notes = text::trim(release.changelog->text);
    return notes.empty() ? std::nullopt : std::optional<std::string>(notes);
}

// Lets through an https address on the host of `maker_site` or below it, without a port, user or
// password; anything else gives none.
std::optional<std::string> checked_link(std::string_view text) {
    // Readers of addresses disagree about these, so another one could find another host.
    if (std::ranges::any_of(text, [](char c) { return c == '\\' || static_cast<unsigned char>(c) < 0x20; }))
        return std::nullopt;
    auto const url = net::Url::parse(text);
    static auto const maker = net::Url::parse(addresses::maker_site)->host;
    if (!url || url->scheme != "https" || url->host_is_address() || url->port || !url->user.empty() ||
        !url->password.empty())
        return std::nullopt;
    auto const& host = url->host;
    if (host.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789-.") != host.npos) return std::nullopt;
    if (host != maker && !host.ends_with("." + maker)) return std::nullopt;
    // The parsed form is returned and not the input, so what was checked is what gets used.
    return url->text();
}

std::optional<UpdateOffer> banner_offer(Release const& release, std::string_view running_version,
                                        std::optional<std::string> const& dismissed_version) {
    std::string const version(text::trim(release.latest_version));
    // The server's flag is not enough by itself: the number must be higher too, so a flag set for
    // an older version offers nothing.
    if (!release.update_available || !is_newer(version, running_version)) return std::nullopt;
    // A dismissal holds for that version alone: with 2.1 dismissed, 2.2 is still offered.
    if (dismissed_version && same_version(*dismissed_version, version)) return std::nullopt;
    auto link = release.blog_page_url ? checked_link(*release.blog_page_url) : std::nullopt;
    // The download address is tried when the blog page is absent and also when it was refused. If
    // neither passes, the offer is made without a link.
    if (!link && release.download_url) link = checked_link(*release.download_url);
    return UpdateOffer{
        .version = version, .changelog = changelog_for_latest(release), .link = std::move(link)};
}

} // namespace aiselkwin_core::update
