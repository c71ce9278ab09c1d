/*
 * Covers the look for a newer release from the request to the banner. fetch_release asks a server
 * and turns the answer into a release or a failure, and check_loop does this by itself until its
 * token is stopped. log_result writes one line and returns the wait before the next look, while
 * banner_offer decides whether a release is shown and with which link.
 */
#include "core/net/update.h"

#include "core/runtime.h"
#include "tests/support/http_server.h"
#include "tests/support/log_lines.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace aiselkwin_core::update {
namespace {

using aiselkwin_tests::HttpServer;
using std::chrono::seconds;

TEST(Update, ReadsEveryKindOfAnswer) {
    HttpServer server;
    std::string const padded = R"({"latestVersion":"3"})";
    // Null fields count as absent and unknown ones are ignored, but a wrong type, trailing text or
    // a list in place of an object makes the answer unreadable. The padded rows set the limit:
    // 65536 bytes are read and 65537 are not. Spaces after the object are valid JSON, so the size
    // alone decides. A redirection is reported, not followed.
    struct {
        aiselkwin_tests::PlainAnswer answer;
        std::string result; // the version or the failure
    } const cases[] = {
        {{.body = R"({"latestVersion":"2.1","updateAvailable":true,"other":[1]})"}, "2.1"},
        {{.body = R"({"latestVersion":null,"updateAvailable":null,"changelog":null})"}, ""},
        {{.body = padded + std::string(65536 - padded.size(), ' ')}, "3"},
        {{.body = padded + std::string(65537 - padded.size(), ' ')}, "Unreadable"},
        {{.body = R"({"latestVersion":3})"}, "Unreadable"},
        {{.body = R"({"changelog":{"text":[]}})"}, "Unreadable"},
        {{.body = R"({} trailing)"}, "Unreadable"},
        {{.body = "[]"}, "Unreadable"},
        {{.status = 404}, "NoRelease"},
        {{.status = 503}, "Http(503)"},
        {{.status = 302, .headers = {{"Location", "http://elsewhere.example/"}}}, "Http(302)"},
    };
    auto const client = net::client::shared_client().value();
    for (auto const& c : cases) {
        server.answer("/site/api/updatecheck", c.answer);
        // The slashes and the blank at the end of the base must vanish, as the target checked
        // below has a single slash before "api".
        auto const result = fetch_release(client, server.url("/site// "), "2.0.37", "fr", seconds(20), {});
        // The message shows at most 80 characters, since two of the bodies are 64 KiB long.
        EXPECT_EQ(result ? result->latest_version : text_of(result.error()), c.result)
            << c.answer.body.substr(0, 80);
    }
    EXPECT_EQ(
        server.requests().at(0).target,
        "/site/api/updatecheck?name=AiSelkwin&platform=linux&architecture=x64&currentVersion=2.0.37&lang=fr");
    EXPECT_EQ(text_of(fetch_release(client, "no address", "2", "en", seconds(1), {}).error()),
              R"(Network("invalid address"))");

    aiselkwin_tests::Gate never;
    server.script("/api/updatecheck",
                  [never](aiselkwin_tests::Exchange& exchange) { exchange.wait_for(never); });
    // The gate stays closed, so only the limit of 50 ms can end this request.
    EXPECT_EQ(
        text_of(fetch_release(client, server.url(), "2", "en", std::chrono::milliseconds(50), {}).error()),
        "Timeout");
}

TEST(Update, LooksByItselfUntilItIsStopped) {
    HttpServer server;
    // The blanks around the version are trimmed: both the log line and the offer show it without
    // them.
    server.answer("/api/updatecheck", {.body = R"({"latestVersion":" 2.0.38 ","updateAvailable":true})"});
    aiselkwin_tests::LogLines log;
    auto [sender, results] = channel<CheckResult>();
    auto loop = runtime::spawn_cancellable(
        "update-check", {}, [&, results_to = std::move(sender)](CancelToken const& token) {
            // The empty initial delay lets the first look happen at once.
            check_loop({.initial_delay = {},
                        .should_check = [] { return true; },
                        .on_result = [&](CheckResult const& result) { results_to.send(result); },
                        .running_version = "2.0.37",
                        .base = server.url()},
                       token);
        });
    // Also orders the next step: the log line must be written before on_result is called, or
    // take() could miss it.
    auto const result = results.receive();
    EXPECT_THAT(log.take(), testing::ElementsAre("INFO update check: 2.0.38 published"));
    loop->cancel.request_stop();
    // The loop was waiting for its next look. It ends without a result, and the count below
    // confirms that no second request was made.
    EXPECT_FALSE(loop->result.receive());
    EXPECT_EQ(server.requests().size(), 1U);
    EXPECT_EQ(banner_offer(**result, "2.0.37", {})->version, "2.0.38");
}

TEST(Update, WaitsADayAfterAnAnswerAndAQuarterOfAnHourAfterAFailure) {
    aiselkwin_tests::LogLines log;
    // update_available is not set, so the log names the running 2.0.37 as the latest although the
    // release says 2.0.38. The wait is 86400 s, which is 24 hours.
    EXPECT_EQ(log_result(Release{.latest_version = "2.0.38"}, "2.0.37"), seconds(86400));
    // Having no release is an answer too and waits the full day; only a real failure shortens the
    // wait to 900 s.
    EXPECT_EQ(log_result(std::unexpected(NoRelease{}), "2.0.37"), seconds(86400));
    EXPECT_EQ(log_result(std::unexpected(Network{"a \"b\""}), "2.0.37"), seconds(900));
    EXPECT_THAT(log.take(),
                testing::ElementsAre("INFO update check: 2.0.37 is the latest version",
                                     "INFO update check: no release published",
                                     R"(INFO update check failed (Network("a \"b\"")), next in 15 min)"));
}

TEST(Update, OffersOnlyWhatIsNewerAndNotDismissed) {
    struct {
        std::string latest, dismissed;
        bool offered;
    } const cases[] = {
        {"2.0.38", "", true},
        {"v2.1", "", true},
        {"2.0.37.0", "", false},
        {"2.0.37.1+7", "", true},
        {"2.1.0-beta", "", false},
        {"2.1.0.0.1", "", false},
        {"2..1", "", false},
        {"3.", "", false},
        {"+3", "", false},
        {"2.1.0", "2.1", false},
        {"v2.0.38", "2.0.38", false},
        {"2.0.38", "2.0.38-rc1", true},
        {"2.0.100", "2.0.99", true},
        {"18446744073709551616", "", false},
    };
    for (auto const& c : cases) {
        auto const dismissed = c.dismissed.empty() ? std::nullopt : std::optional(c.dismissed);
        EXPECT_EQ(banner_offer({.latest_version = c.latest, .update_available = true}, "2.0.37", dismissed)
                      .has_value(),
                  c.offered)
            << c.latest;
    }
    // A higher number is not enough: the server must also have said that an update is available.
    EXPECT_FALSE(banner_offer({.latest_version = "9"}, "2.0.37", {}));
}

TEST(Update, LinksOnlyToTheMaker) {
    // An empty second field means the link is refused. Accepted are https links to the maker's
    // domain or a name below it, without user or port. The ending must follow a dot, so
    // "notaiselkwin" fails. Accepted links come back normalised, with the host in lower case and a
    // space written as %20.
    struct {
        std::string link, opened;
    } const cases[] = {
        {"HTTPS://News.AiSelkwin.example/a b", "https://news.aiselkwin.example/a%20b"},
        {"https://aiselkwin.example", "https://aiselkwin.example/"},
        {"http://aiselkwin.example/", ""},
        {"https://aiselkwin.example.evil.example/", ""},
        {"https://notaiselkwin.example/", ""},
        {"https://aiselkwin.example:8443/", ""},
        {"https://aiselkwin.example@evil.example/", ""},
        {"https://user@aiselkwin.example/", ""},
        {"https://evil.example\\.aiselkwin.example/", ""},
        {"https://evil.example/\n.aiselkwin.example", ""},
        {"https://127.0.0.1/", ""},
        {"javascript:alert(1)", ""},
    };
    for (auto const& c : cases)
        EXPECT_EQ(checked_link(c.link).value_or(""), c.opened) << c.link;
    // The blog link fails the check, so the offer falls back to the download link. The changelog
    // describes 2.9 and not the offered 3, so it is left out.
    auto const offer = banner_offer({.latest_version = "3",
                                     .update_available = true,
                                     .changelog = Changelog{.version = "2.9", .text = "old"},
                                     .blog_page_url = "https://evil.example/",
                                     .download_url = "https://aiselkwin.example/get"},
                                    "2", {});
    EXPECT_EQ(offer->link, "https://aiselkwin.example/get");
    EXPECT_FALSE(offer->changelog);
}

} // namespace
} // namespace aiselkwin_core::update
