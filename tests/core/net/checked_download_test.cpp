/*
 * Runs fetch_verified against a local HTTP server and compares the error text, the bytes left on
 * disk and the last progress value for a table of answers. The cases share one file, so a case
 * starts from what the one before it left. The other two tests use the entry that askers for one
 * destination share: whoever holds its turn leaves an outcome for those waiting, and subscribers
 * receive the progress published on it.
 */
#include "core/net/checked_download.h"

#include "core/base/channel.h"
#include "core/base/thread.h"
#include "core/download_registry.h"
#include "tests/support/http_server.h"
#include "tests/support/temporary_folder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace aiselkwin_core::checked_download {
namespace {

using aiselkwin_tests::Exchange;
using aiselkwin_tests::HttpServer;
using testing::ElementsAre;
using testing::StartsWith;

// SHA-256 of the three bytes "abc", in upper case. Computed digests are printed in lower case, so
// acceptance must not depend on the case of the letters.
constexpr auto digest_of_abc = "BA7816BF8F01CFEA414140DE5DAE2223B00361A396177A9CB410FF61F20015AD";

TEST(CheckedDownload, AcceptsOnlyThePinnedFile) {
    HttpServer server, elsewhere;
    server.answer("/abc", {.body = "abc"});
    // Sent piece by piece with no declared length, so the size can be judged only while the bytes
    // arrive.
    server.script("/streamed", [](Exchange& exchange) { exchange.send("ab"), exchange.send("c"); });
    server.script("/longer", [](Exchange& exchange) { exchange.send("abc"), exchange.send("d"); });
    server.script("/cut", [](Exchange& exchange) { exchange.send("ab"), exchange.cut(); });
    server.answer("/other", {.body = "abd"});
    server.answer("/short", {.body = "ab"});
    server.answer("/away", {.status = 302, .headers = {{"Location", elsewhere.url("/", "localhost")}}});
    aiselkwin_tests::TemporaryFolder const folder;
    // Longer than the 3 bytes expected, so old text would remain visible if the file were not
    // emptied first.
    auto const file = folder.file("download", "what an earlier attempt left behind");
    // The surplus "d" of /longer is not written, while a cut or a wrong digest leaves the received
    // bytes in place. /short follows a case that left "abd" and still ends empty, so the file is
    // cleared even when the declared length rules the answer out.
    struct {
        std::string address, result, content;
    } const cases[] = {
        {server.url("/abc"), "", "abc"},
        {server.url("/streamed"), "", "abc"},
        {server.url("/longer"), "the file is larger than its expected 3 bytes", "abc"},
        {server.url("/cut"), "download failed: network error: ", "ab"},
        {server.url("/other"),
         "the file's SHA-256 is a52d159f262b2c6ddb724a61840befc36eb30c88877a4030b65cbe86298449c9, "
         "not the expected BA78",
         "abd"},
        {server.url("/short"), "download failed: the answer declares 2 bytes, not the expected 3", ""},
        {server.url("/away"), "download failed: redirection not followed (HTTP status 302)", ""},
        {"ftp://127.0.0.1/abc", "download failed: invalid URL: unsupported scheme ftp", ""},
        {"nonsense", "download failed: invalid URL: ", ""},
    };
    for (auto const& c : cases) {
        std::vector<std::uint64_t> progress;
        auto const result =
            fetch_verified(net::client::shared_client().value(), c.address, file, 3, digest_of_abc,
                           [&](std::uint64_t written) { progress.push_back(written); }, {});
        EXPECT_THAT(result ? "" : text_of(result.error()), StartsWith(c.result)) << c.address;
        // An empty prefix matches every text, so the check above cannot notice a failure where
        // success is expected; this one does.
        EXPECT_EQ(result.has_value(), c.result.empty()) << c.address;
        EXPECT_EQ(aiselkwin_tests::read_file(file), c.content) << c.address;
        // No progress call counts as 0 bytes. For /longer the last value must be 3, not 4.
        EXPECT_EQ(progress.empty() ? 0 : progress.back(), c.content.size()) << c.address;
    }
    // The folder "none" does not exist, and fetch_verified reports this instead of creating it.
    auto const unwritable = fetch_verified(net::client::shared_client().value(), server.url("/abc"),
                                           folder.path() / "none" / "file", 3, digest_of_abc, {}, {});
    EXPECT_EQ(text_of(unwritable.error()), "the file could not be written: No such file or directory");
}

TEST(DownloadRegistry, DownloadsOnceForAllWhoAskMeanwhile) {
    aiselkwin_tests::TemporaryFolder const folder;
    // A second path to the same folder: the lookup must resolve the link, or two downloads could
    // write to one file.
    fs::create_directory_symlink(folder.path(), folder.path() / "link");
    auto const place = absolute_path(folder.path(), "model");
    auto entry = destination_entry(place);
    EXPECT_EQ(destination_entry(absolute_path(folder.path() / "link", "model")), entry);
    EXPECT_NE(destination_entry(absolute_path(folder.path(), "other")), entry);

    std::vector<Thread> waiting;
    auto seen = channel<int>();
    CancelFlag impatient;
    {
        auto turn = entry->turn({});
        EXPECT_EQ(turn.outcome<int>(), nullptr);
        for (int i = 0; i < 3; ++i)
            waiting.push_back(*start_thread("waiting", [&, sender = seen.sender] {
                auto const late = entry->turn({});
                sender.send(late.outcome<int>() ? *late.outcome<int>() : 0);
            }));
        // The turn is still held here, so an asker whose token is already stopped must throw
        // instead of waiting for it.
        impatient.request_stop();
        EXPECT_THROW(std::ignore = entry->turn(impatient.get_token()), Cancelled);
        // Has to be set before the block ends and gives up the turn, because the waiting threads
        // read the outcome as soon as they get theirs.
        turn.set_outcome(7);
    }
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(seen.receiver.receive(), 7);
    for (auto const& thread : waiting)
        thread.join();

    // Comes after the joins because the threads use entry by reference. With the last holder gone,
    // the outcome 7 is forgotten.
    entry.reset();
    EXPECT_EQ(destination_entry(place)->turn({}).outcome<int>(), nullptr); // asked for anew, downloaded anew
}

TEST(DownloadRegistry, ShowsProgressThatNeverGoesBack) {
    auto const entry = destination_entry("/models/one");
    std::vector<double> first, second;
    auto const watching = subscribe(entry, [&](double fraction) { first.push_back(fraction); });
    entry->publish(0.4);
    {
        // A late subscriber is told the current 0.4 at once. The 0.3 that follows is lower and
        // reaches nobody.
        auto const joining = subscribe(entry, [&](double fraction) { second.push_back(fraction); });
        entry->publish(0.3);
        // Calls no subscriber itself, but lowers the mark so that 0.1 passes afterwards.
        entry->reset_progress();
        entry->publish(0.1);
    }
    entry->publish(0.2);
    EXPECT_THAT(first, ElementsAre(0.4, 0.1, 0.2));
    EXPECT_THAT(second, ElementsAre(0.4, 0.1));
}

} // namespace
} // namespace aiselkwin_core::checked_download
