/*
 * Drives the HTTP client against scripted local servers, plain and TLS, and compares what the
 * caller receives with what the server saw. A test sends a request and then reads the answer as a
 * whole, piece by piece or only its beginning. Failures come back as error values, while a stopped
 * token throws Cancelled. Where the order of events matters, gates hold the server's script until
 * the test has reached a certain point, or the other way round.
 */
#include "core/net/client.h"

#include "core/base/thread.h"
#include "tests/support/http_server.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace aiselkwin_core::net::client {
namespace {

using aiselkwin_tests::Exchange;
using aiselkwin_tests::Gate;
using aiselkwin_tests::HttpServer;
using std::chrono::milliseconds;
using std::chrono::seconds;
using std::chrono::steady_clock;

// value() throws on an address that does not parse, so a mistyped one ends the test before
// anything is sent.
Request get(std::string const& url) {
    return {.url = Url::parse(url).value()};
}

// The body, or the text of the failure.
std::string fetched(HttpClient const& client, Request request) {
    // Either step can fail, the sending or the later reading of the body. Both end as plain text,
    // so a test can compare one string for success and failure alike.
    auto answer = client.send(std::move(request), {});
    if (!answer) return text_of(answer.error());
    auto text = read_text(*answer, {});
    return text ? *text : text_of(text.error());
}

// The hosts are the names a redirection may lead to besides the host first asked. The default
// config sets no limits of the test's own.
HttpClient client_with(ClientConfig config, std::vector<std::string> hosts = {}) {
    return build_client(config, std::move(hosts)).value();
}

TEST(HttpClient, SendsWhatItWasGivenAndNothingOfItsOwn) {
    HttpServer server;
    server.answer("/chat", {.body = "yes"});
    auto request = get(server.url("/chat?a=b"));
    request.method = "POST";
    // More than a socket usually takes in one write, so the body has to go out in several parts
    // and still arrive whole.
    request.body = std::string(2'000'000, 'x');
    request.headers = {
        {"x-api-key", SecretText("secret")}, {"Content-Type", "application/json"}, {"Empty", ""}};
    EXPECT_EQ(fetched(shared_client().value(), request), "yes");
    auto const seen = server.requests().at(0);
    EXPECT_EQ(seen.method + " " + seen.target, "POST /chat?a=b");
    EXPECT_EQ(seen.body, request.body);
    std::map<std::string, std::string> headers(seen.headers.begin(), seen.headers.end());
    // Holds the server's port, which differs between runs, so it is left out of the exact
    // comparison.
    headers.erase("Host");
    // Compares the full set, so an additional header would fail the test. The client itself
    // contributes User-Agent, Accept and Content-Length, and the header with the empty value must
    // be sent too.
    EXPECT_EQ(headers, (std::map<std::string, std::string>{{"User-Agent", "AiSelkwin/2.0.37"},
                                                           {"Accept", "*/*"},
                                                           {"x-api-key", "secret"},
                                                           {"Content-Type", "application/json"},
                                                           {"Empty", ""},
                                                           {"Content-Length", "2000000"}}));

    // The line break would turn the rest of the value into a header of its own. The request is
    // refused before it leaves, which is why the server's count stays at 1 below.
    request.headers = {{"x-api-key", SecretText("secret\r\nHost: elsewhere")}};
    EXPECT_EQ(fetched(shared_client().value(), request),
              "network error: a header holds characters that cannot be sent");
    EXPECT_EQ(server.requests().size(), 1U);
}

TEST(HttpClient, KeepsItsTlsConnectionForTheNextRequest) {
    HttpServer server(HttpServer::Security::Tls);
    server.answer("/", {.body = "secure"});
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(fetched(shared_client().value(), get(server.url())), "secure");
        // Uses a newly built client in each round. Since the server counts one connection for all
        // six requests, clients share connections, and a 404 does not cost the connection either.
        EXPECT_EQ(fetched(client_with({}), get(server.url("/missing"))), "HTTP status 404");
    }
    EXPECT_EQ(server.requests().size(), 6U);
    EXPECT_EQ(server.connections(), 1);
}

TEST(HttpClient, GivesPiecesAsTheyComeAndMayStopInTheMiddle) {
    HttpServer server;
    Gate first_seen, client_left;
    server.script("/stream", [first_seen, client_left](Exchange& exchange) {
        exchange.begin();
        exchange.send("one");
        // The server holds back "two" until the reader has seen "one". A client that collected the
        // whole body first would never get past this point.
        exchange.wait_for(first_seen);
        exchange.send("two");
        exchange.wait_until_client_leaves();
        client_left.open();
    });
    auto answer = shared_client()->send(get(server.url("/stream")), {});
    ASSERT_TRUE(answer);
    std::string seen;
    // Without an expected length, the reading ends when the callback says so, and stopping early
    // still counts as success.
    EXPECT_TRUE(read_answer(*answer, std::nullopt,
                            [&](std::string_view piece) {
                                seen += piece;
                                first_seen.open();
                                // Compares the collected text, not the piece, because "two" may
                                // itself arrive in parts.
                                return seen == "onetwo" ? Reading::Stop : Reading::GoOn;
                            },
                            {}));
    EXPECT_EQ(seen, "onetwo");
    { auto const dropped = std::move(*answer); }
    // Opens only once the server notices the closed connection, so dropping a half-read answer
    // must end the transfer.
    client_left.wait();
}

// The pieces that wait in the channel are few: the rest must stay with the server until the caller reads on.
TEST(HttpClient, WaitsForASlowReaderAndLosesNothing) {
    HttpServer server;
    // Running numbers instead of one repeated letter, so that a lost, doubled or swapped piece
    // changes the text.
    std::string body;
    for (int i = 0; body.size() < 12'000'000; ++i)
        body += std::to_string(i);
    server.answer("/large", {.body = body});
    server.answer("/small", {.body = "quick"});
    auto answer = shared_client()->send(get(server.url("/large")), {});
    ASSERT_TRUE(answer);
    EXPECT_EQ(fetched(shared_client().value(), get(server.url("/small"))), "quick"); // others go on meanwhile
    // Compared inside EXPECT_TRUE because a failing EXPECT_EQ would print both texts of 12 MB.
    EXPECT_TRUE(read_text(*answer, {}) == body);
}

TEST(HttpClient, IsReleasedAtOnceWhenStopped) {
    HttpServer server;
    Gate never;
    // /silent stalls before any answer, so the stop must be heard while sending; /half stalls
    // within the body, so it must be heard while reading.
    auto const silent = [never](Exchange& exchange) { exchange.wait_for(never); };
    server.script("/silent", silent);
    server.script("/half", [never](Exchange& exchange) {
        exchange.send("half");
        exchange.wait_for(never);
    });
    for (std::string const path : {"/silent", "/half"}) {
        CancelFlag flag;
        steady_clock::time_point asked;
        auto const stopper = start_thread("stopper", [&] {
            // The count runs on across the loop: the first path waits for request 1, the second
            // for request 2. Stopping earlier could cancel a request that never reached the
            // server.
            server.wait_for_requests(path == "/silent" ? 1 : 2);
            // Written before the stop is requested, so the main thread, which reads it after being
            // cancelled, finds it set.
            asked = steady_clock::now();
            flag.request_stop();
        });
        auto const wait = [&] {
            auto answer = shared_client()->send(get(server.url(path)), flag.get_token());
            if (answer) std::ignore = read_text(*answer, flag.get_token());
        };
        EXPECT_THROW(wait(), Cancelled) << path;
        EXPECT_LT(steady_clock::now() - asked, seconds(10)) << path; // unheard, it would wait for a minute
        // The thread uses flag and asked by reference, so it must end before they go out of scope.
        stopper->join();
    }
}

TEST(HttpClient, TellsFailuresApart) {
    HttpServer server;
    Gate never;
    server.script("/silent", [never](Exchange& exchange) { exchange.wait_for(never); });
    server.script("/cut", [](Exchange& exchange) {
        // Promises 10 bytes, delivers the 4 of "half" and cuts the connection, so the end comes as
        // a broken transfer and not as a short body.
        exchange.begin(200, {{"Content-Length", "10"}});
        exchange.send("half");
        exchange.cut();
    });
    std::string closed_port;
    {
        // Exists just long enough to obtain an address. Once the block ends, nothing listens on
        // that port and a connection is refused.
        HttpServer const gone;
        closed_port = gone.url();
    }
    auto const client = client_with({.overall_timeout = seconds(1)});
    // Meant for requests that must fail: if the body could be read, there would be no error to
    // take.
    auto const failure = [&](Request request) {
        auto answer = client.send(std::move(request), {});
        return answer ? read_text(*answer, {}).error() : answer.error();
    };

    EXPECT_EQ(failure(get(server.url("/silent"))), ClientError(TimedOut{.connected = true}));
    auto impatient = get(server.url("/silent"));
    // Replaces the client's limit of one second, so the silence of 20 ms is what ends this
    // request.
    impatient.overall_timeout = seconds(60);
    impatient.idle_timeout = milliseconds(20);
    EXPECT_EQ(failure(impatient), ClientError(TimedOut{.connected = true}));

    auto const cut = failure(get(server.url("/cut")));
    EXPECT_TRUE(std::holds_alternative<Network>(cut)) << text_of(cut);
    // The server had the request before the cut, unlike the refused connection below.
    // never_connected tells the two apart.
    EXPECT_FALSE(never_connected(cut));
    auto const refused = failure(get(closed_port));
    EXPECT_TRUE(std::holds_alternative<Network>(refused)) << text_of(refused);
    EXPECT_TRUE(never_connected(refused));
}

TEST(HttpClient, BoundsAnswersDeclaredAndNot) {
    HttpServer server;
    // Declares no length, so the limit must be applied to the bytes as they are counted.
    auto const chunked = [](std::size_t size) {
        return [size](Exchange& exchange) { exchange.send(std::string(size, 'x')); };
    };
    server.script("/exact", chunked(1000));
    server.script("/more", chunked(1001));
    server.answer("/declared", {.body = std::string(1001, 'x')});
    // The limit is inclusive: 1000 bytes pass and 1001 fail, whether the length was declared or
    // not.
    auto const client = client_with({.max_answer_bytes = 1000});
    EXPECT_EQ(fetched(client, get(server.url("/exact"))), std::string(1000, 'x'));
    EXPECT_EQ(fetched(client, get(server.url("/more"))), "the answer is larger than 1000 bytes");
    EXPECT_EQ(fetched(client, get(server.url("/declared"))), "the answer is larger than 1000 bytes");

    auto answer = shared_client()->send(get(server.url("/declared")), {});
    // Here 1000 is the exact length expected, not a limit. The declared 1001 settles the matter
    // before a piece is read, so the null callback is not called.
    EXPECT_EQ(read_answer(*answer, 1000, nullptr, {}).error(),
              ClientError(LengthMismatch{.expected = 1000, .declared = 1001}));
}

TEST(HttpClient, ReadsWhatAServerSaysAboutItsRefusal) {
    HttpServer server;
    server.answer("/", {.status = 429, .body = "slow down, please", .headers = {{"Retry-After", "7"}}});
    // A status of refusal is not an error at this step. Status, headers and body stay readable,
    // and header names are found regardless of case.
    auto answer = shared_client()->send(get(server.url()), {});
    ASSERT_TRUE(answer);
    EXPECT_EQ(answer->status(), 429);
    EXPECT_EQ(answer->header("retry-after"), "7");
    // Takes just the first 9 bytes, which are "slow down", and leaves the rest of the body.
    EXPECT_EQ(read_beginning(*answer, 9, {}), "slow down");
}

TEST(Redirections, LeadOnlyWhereTheClientMayGo) {
    HttpServer plain, secure(HttpServer::Security::Tls);
    plain.answer("/end", {.body = "plain"});
    secure.answer("/end", {.body = "secure"});
    auto const to = [](std::string const& target) {
        return aiselkwin_tests::PlainAnswer{.status = 302, .headers = {{"Location", target}}};
    };
    std::string const refused = "redirection not followed (HTTP status 302)";
    // A target on the same host may be followed, also from plain text to TLS. Another host must be
    // listed and reached over TLS: "localhost" in the list does not help a plain target. Listed
    // names match in full and regardless of case, so "host" does not admit "localhost".
    struct {
        HttpServer& from;
        std::string target;
        std::vector<std::string> hosts;
        std::string result;
    } const cases[] = {
        {plain, "/end", {}, "plain"},
        {plain, secure.url("/end"), {}, "secure"}, // the same host
        {secure, plain.url("/end"), {}, refused},  // but never back to plain text
        {plain, plain.url("/end", "localhost"), {"localhost"}, refused},
        {plain, secure.url("/end", "localhost"), {}, refused},
        {plain, secure.url("/end", "localhost"), {"example", "LOCALHOST"}, "secure"},
        {plain, secure.url("/end", "localhost"), {"host"}, refused},
        {plain, "file:///etc/passwd", {}, refused},
    };
    for (auto const& c : cases) {
        // Replaces the answer of the previous case, since the cases share the two servers.
        c.from.answer("/start", to(c.target));
        EXPECT_EQ(fetched(client_with({}, c.hosts), get(c.from.url("/start"))), c.result) << c.target;
    }

    // Builds a chain from /0 to /11. Starting at /1 takes 10 redirections and arrives; starting at
    // /0 takes 11 and is refused at the last one.
    for (int i = 0; i < 11; ++i)
        plain.answer("/" + std::to_string(i), to("/" + std::to_string(i + 1)));
    plain.answer("/11", {.body = "far"});
    EXPECT_EQ(fetched(client_with({}), get(plain.url("/1"))), "far");
    EXPECT_EQ(fetched(client_with({}), get(plain.url("/0"))), refused);
}

TEST(Redirections, LeaveKeysBehindWhenTheServerChanges) {
    HttpServer first, second; // one host, two ports
    // 307 repeats the POST with its body, and the server is the same, so the key goes along. The
    // 302 after it turns the POST into a GET without a body.
    first.answer("/start", {.status = 307, .headers = {{"Location", "/again"}}});
    first.answer("/again", {.status = 302, .headers = {{"Location", second.url("/end")}}});
    second.answer("/end", {.body = "arrived"});
    auto request = get(first.url("/start"));
    request.method = "POST";
    request.body = "question";
    // One key is a SecretText and the other a plain string under a well-known name; neither may
    // reach the second server.
    request.headers = {
        {"x-api-key", SecretText("secret")}, {"authorization", "Bearer secret"}, {"Accept", "text/plain"}};
    EXPECT_EQ(fetched(shared_client().value(), request), "arrived");

    auto const again = first.requests().at(1);
    EXPECT_EQ(again.method + again.body + again.header("x-api-key"), "POSTquestionsecret");
    auto const end = second.requests().at(0);
    // The parts are joined, so the result is "GET" only if the body and both keys are empty. A
    // different port is enough to count as a different server.
    EXPECT_EQ(end.method + end.body + end.header("x-api-key") + end.header("authorization"), "GET");
    EXPECT_EQ(end.header("accept"), "text/plain");
}

TEST(HttpClient, AsksAProxyForEverythingButThisMachine) {
    HttpServer proxy, server;
    // A proxy is asked with the full address as the target instead of the path alone. The name
    // lies in a reserved domain, so an answer can come only through the proxy.
    proxy.answer("http://service.example/a", {.body = "through the proxy"});
    server.answer("/a", {.body = "direct"});
    setenv("http_proxy", proxy.url().c_str(), 1);
    EXPECT_EQ(fetched(shared_client().value(), get("http://service.example/a")), "through the proxy");
    // Three spellings of this machine, "127.1" being the short form of 127.0.0.1. They must be
    // recognised although the variable is set.
    for (std::string const host : {"127.0.0.1", "LOCALHOST", "127.1"})
        EXPECT_EQ(fetched(shared_client().value(), get(server.url("/a", host))), "direct") << host;
    // The environment belongs to the whole process, so later tests would otherwise go through this
    // proxy too.
    unsetenv("http_proxy");
    EXPECT_EQ(proxy.requests().size(), 1U);
}

} // namespace
} // namespace aiselkwin_core::net::client
