/*
 * Checks the installation of a Whisper model against a local HTTP server that answers with 300,000
 * bytes of filler, so size and SHA-256 are known in advance. The fixture turns an installation
 * into one text, the file's name or the error's wording, or runs it as a cancellable task whose
 * progress is recorded. The cases cover leftover partial files, wrong content and names, and
 * several callers wanting one model at once. The last test looks at the list of known models and
 * needs no server.
 */
#include "core/whisper/install.h"

#include "core/files.h"
#include "core/runtime.h"
#include "core/sha256.h"
#include "tests/support/http_server.h"
#include "tests/support/temporary_folder.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <unistd.h>

namespace aiselkwin_core::whisper {
namespace {

using namespace aiselkwin_tests;
using std::chrono::seconds;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
namespace fs = std::filesystem;

std::string digest_of(std::string_view content) {
    Sha256 digest;
    digest.add(content);
    return digest.finish();
}

class ModelInstallation : public testing::Test {
protected:
    ModelInstallation() { server.answer("/model", {.body = content}); }
    std::string outcome(WhisperModel const& wanted) const {
        auto const result = install_model(wanted, folder, [](double) {}, {});
        return result ? result->filename().string() : text_of(result.error());
    }
    // The progress list is captured by reference, so it must outlive the task, and it should be
    // read only once the result has arrived. The gate is captured as a copy, which shares its
    // state with the caller's gate; it opens at the first report.
    auto start(std::vector<double>& told, Gate const& heard = {}) {
        return runtime::spawn_cancellable("install", {}, [this, &told, heard](CancelToken const& token) {
            auto const progress = [&](double fraction) {
                told.push_back(fraction);
                heard.open();
            };
            return install_model(model, folder, progress, token);
        });
    }
    std::vector<std::string> files() const {
        std::vector<std::string> names;
        std::error_code error;
        // With an error code, a folder that does not exist gives an empty list instead of an
        // exception.
        for (auto const& entry : fs::directory_iterator(folder, error))
            names.push_back(entry.path().filename());
        return names;
    }

    // The order of these members matters: the digest reads the content, the address asks the
    // running server for its port, and the model is put together from all three.
    TemporaryFolder temporary;
    fs::path folder = temporary.path() / "data" / "whisper-models";
    std::string content = std::string(300'000, 'm');
    HttpServer server;
    std::string sha256 = digest_of(content);
    std::string address = server.url("/model");
    WhisperModel model{"test", "ggml-test.bin", content.size(), sha256, address};
};

TEST_F(ModelInstallation, PutsTheCompleteModelInPlaceAndClearsWhatCrashesLeft) {
    // The two leftovers differ only in the first number after "part-". The installation is
    // expected to remove the one with 999999999 and to keep the one with 1.
    auto const gone = folder / ".ggml-test.bin.part-999999999-1";
    auto const of_another_copy = folder / ".ggml-test.bin.part-1-1";
    for (auto const& part : {gone, of_another_copy})
        temporary.file(part);
    ASSERT_TRUE(std::holds_alternative<Missing>(installed_model(model, folder)));
    EXPECT_EQ(outcome(model), "ggml-test.bin");
    EXPECT_EQ(read_file(folder / "ggml-test.bin"), content);
    EXPECT_EQ(std::get<Installed>(installed_model(model, folder)).path, folder / "ggml-test.bin");
    EXPECT_THAT(files(), testing::UnorderedElementsAre("ggml-test.bin", of_another_copy.filename().string()));

    // One byte short, at 299,999 of 300,000, the file must count as missing again: its name alone
    // is not enough.
    fs::resize_file(folder / "ggml-test.bin", content.size() - 1);
    EXPECT_TRUE(std::holds_alternative<Missing>(installed_model(model, folder)));
}

TEST_F(ModelInstallation, LeavesNothingOfAWrongFile) {
    auto other = model;
    std::string const other_digest(64, 'a');
    other.sha256 = other_digest;
    EXPECT_THAT(outcome(other), HasSubstr("Whisper model download: the file's SHA-256 is"));
    other = model;
    other.size = 7;
    EXPECT_THAT(outcome(other), HasSubstr("declares 300000 bytes, not the expected 7"));
    server.answer("/model", {.status = 404});
    EXPECT_EQ(outcome(model), "Whisper model download: download failed: HTTP status 404");
    EXPECT_THAT(files(), IsEmpty());

    // Taken before the loop, so that the comparison after it shows these names to be refused
    // before any request is sent.
    auto const requests = server.requests().size();
    for (auto const* const name : {"ggml-.bin", "ggml-../x.bin", "ggml-a..b.bin", "other.bin"}) {
        other = model;
        other.file = name;
        EXPECT_EQ(outcome(other), fmt::format("invalid Whisper model: {}", name));
    }
    EXPECT_EQ(server.requests().size(), requests);
}

TEST_F(ModelInstallation, HappensOnceForAllWhoWantIt) {
    Gate gate, one_waits, other_waits;
    // Each request stops after 100,000 bytes until the gate opens. The script holds a copy of the
    // gate, which shares its state with the one opened below.
    server.script("/model", [this, gate](Exchange& exchange) {
        exchange.begin(200, {});
        exchange.send(content.substr(0, 100'000));
        exchange.wait_for(gate);
        exchange.send(content.substr(100'000));
    });
    std::vector<double> first, second, third;
    auto cancelled = start(first);
    // The first caller's request must be there before the others start. Otherwise one of them
    // might be the one downloading, and cancelling the first would prove nothing.
    server.wait_for_requests(1);
    auto one = start(second, one_waits);
    auto other = start(third, other_waits);
    cancelled->cancel.request_stop();
    EXPECT_EQ(cancelled->result.receive_for(seconds(10)).error(), Nothing::Closed);
    server.wait_for_requests(2); // one of those who waited went on
    one_waits.wait();
    other_waits.wait(); // whoever came after the end would download it anew
    gate.open();
    EXPECT_TRUE(one->result.receive().value());
    EXPECT_TRUE(other->result.receive().value());
    // Two requests for three callers: the cancelled one, and one more that served both of the
    // others.
    EXPECT_EQ(server.requests().size(), 2);
    EXPECT_EQ(second.back(), 1);
    EXPECT_EQ(third.back(), 1);
    EXPECT_THAT(files(), ElementsAre("ggml-test.bin"));
}

TEST(SpeechModels, AreFoundByNameAndFile) {
    // Blanks around a name and its case do not matter, and the file's name will do as well.
    // "large" is expected to find nothing, and the null pointer is then compared as an empty name.
    struct {
        std::string_view asked, file;
    } const cases[] = {
        {" BASE ", "ggml-base.bin"}, {"GGML-Large-v3.bin", "ggml-large-v3.bin"}, {"large", ""}};
    for (auto const& c : cases) {
        auto const* const model = find_model(c.asked);
        EXPECT_EQ(model ? model->file : "", c.file) << c.asked;
    }
    for (auto const& model : models())
        EXPECT_TRUE(model.address.starts_with("https://") && model.address.ends_with(model.file));
}

} // namespace
} // namespace aiselkwin_core::whisper
