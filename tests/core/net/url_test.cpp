#include "core/net/url.h"

#include <gtest/gtest.h>

namespace aiselkwin_core::net {
namespace {

TEST(Url, IsReadTheWayBrowsersReadIt) {
    struct {
        std::string_view given, normalised; // empty: refused
    } const cases[] = {
        {"HTTP://Example.COM:80/a/./b/../c d?x y#z", "http://example.com/a/c%20d?x%20y#z"},
        {"  https://example.com\n", "https://example.com/"},
        {"https:\\\\example.com\\a", "https://example.com/a"},
        {"http:///example.com//a//", "http://example.com//a//"},
        {"http://a/%2e%2E/../b/..", "http://a/"},
        {"http://127.1/", "http://127.0.0.1/"},
        {"http://0x7f.0.0.01:8080", "http://127.0.0.1:8080/"},
        {"http://[0:0::1]:1/", "http://[::1]:1/"},
        {"http://b\xC3\xBC"
         "cher.example/",
         "http://xn--bcher-kva.example/"},
        {"http://user:p%40ss@host@a/", "http://user:p%40ss%40host@a/"},
        {"http://%65xample.com", "http://example.com/"},
        {"server:8080/v1", ""},
        {"file:///etc/passwd", ""},
        {"127.0.0.1:8080", ""},
        {"", ""},
        {"http://", ""},
        {"http://:80/", ""},
        {"http://a b/", ""},
        {"http://a%00b/", ""},
        {"http://a:65536/", ""},
        {"http://1.2.3.256/", ""},
        {"http://1.2.3.4.5/", ""},
        {"http://[::1/", ""},
    };
    for (auto const& c : cases) {
        auto const url = Url::parse(c.given);
        EXPECT_EQ(url ? url->text() : "", c.normalised) << c.given;
        // What was checked is what is opened: reading it again changes nothing.
        if (url) {
            EXPECT_EQ(Url::parse(url->text()), url) << c.given;
        }
    }
}

TEST(Url, IsOfTheWebAlone) {
    EXPECT_EQ(Url::parse("FTP://127.0.0.1/").error(), (UrlError{"unsupported scheme ftp", "ftp"}));
    EXPECT_EQ(Url::parse("https://a")->join("file:///etc/passwd").error().scheme, "file");
}

TEST(Url, FollowsReferences) {
    auto const base = Url::parse("https://user@a.example:8443/one/two?three#four");
    ASSERT_TRUE(base);
    struct {
        std::string_view reference, target;
    } const cases[] = {
        {"/x", "https://user@a.example:8443/x"},           {"x?y", "https://user@a.example:8443/one/x?y"},
        {"../../x", "https://user@a.example:8443/x"},      {"?y", "https://user@a.example:8443/one/two?y"},
        {"", "https://user@a.example:8443/one/two?three"}, {"//b.example/x", "https://b.example/x"},
        {"/\\b.example/x", "https://b.example/x"},         {"http://c.example", "http://c.example/"},
    };
    for (auto const& c : cases)
        EXPECT_EQ(base->join(c.reference)->text(), c.target) << c.reference;
}

TEST(Url, AddsPairsAsAFormDoes) {
    auto url = Url::parse("http://a/models");
    url->add_query({{{"pageToken", "a/b=c d\xC3\xA9&"}, {"pageSize", "1000"}}});
    EXPECT_EQ(url->text(), "http://a/models?pageToken=a%2Fb%3Dc+d%C3%A9%26&pageSize=1000");
}

} // namespace
} // namespace aiselkwin_core::net
