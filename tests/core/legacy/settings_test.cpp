/*
 * Checks how an old settings file becomes present settings. Single JSON texts go through
 * map_old_settings, where a value that does not fit leaves its own field at the default. The file
 * tests then run the import in a temporary folder and read the stored file back with
 * settings::load, which must agree with what the import returned.
 */
#include "core/legacy/settings.h"

#include "tests/support/log_lines.h"
#include "tests/support/temporary_folder.h"

#include <gmock/gmock.h>

namespace {

using namespace aiselkwin_core;
using namespace aiselkwin_core::legacy;
using aiselkwin_tests::LogLines;
using aiselkwin_tests::read_file;
using aiselkwin_tests::TemporaryFolder;
using settings::Preset;
using settings::Settings;
using testing::ElementsAre;
using testing::HasSubstr;

// type_identity_t keeps expected out of the deduction, so Field comes from the member pointer
// alone and "fr", 56 or {} convert to it.
template <class Field>
void check(std::string const& old_file, Field Settings::*field, std::type_identity_t<Field> expected) {
    EXPECT_EQ(map_old_settings(old_file).*field, expected) << old_file;
}

TEST(OlderSettings, AreTakenWhereTheyMakeSense) {
    check(R"({"language": "fr"})", &Settings::language, "fr");
    check(R"({"Language": " fr"})", &Settings::language, "en");
    check(R"({"language": "es", "LANGUAGE": "fr"})", &Settings::language, "fr");
    for (auto const* grok : {"3", "\"3\"", "\" +3 \"", "\"GROK\""})
        check(std::string(R"({"ActiveProvider": )") + grok + "}", &Settings::active_provider, "grok");
    for (auto const* none : {"5", "-1", "\"mistral\"", "3.0", "\"99999999999\"", "null"})
        check(std::string(R"({"ActiveProvider": )") + none + "}", &Settings::active_provider, "openai");
    // Keys may be names or numbers: "1" becomes anthropic, and its "b " is trimmed. Number 7 names
    // no provider, Grok's model is blank and Gemini's is not a text, so these three are dropped.
    check(R"({"ProviderModels": {"OpenAI": " a ", "1": "b ", "7": "c", "Grok": " ", "Gemini": 1}})",
          &Settings::provider_models, {{"anthropic", "b"}, {"openai", "a"}});
    check(R"({"VOLUME": 55.5})", &Settings::volume, 56);
    // The upper bound holds for the rounded value: 100.4 becomes 100, while 100.5 would become
    // 101. The lower bound does not work that way, since -0.4 is refused although it would round
    // to 0.
    check(R"({"Volume": 100.4})", &Settings::volume, 100);
    for (auto const* none : {"100.5", "-3", "-0.4", "\"50\"", "1e300"})
        check(std::string(R"({"Volume": )") + none + "}", &Settings::volume, 80);
    check(R"({"WhisperModelName": "a/ggml-tiny.bin"})", &Settings::whisper_model_name, "ggml-base.bin");
    check(R"({"WhisperModelName": " ggml-tiny.bin "})", &Settings::whisper_model_name, "ggml-tiny.bin");
    check(R"({"ollamabaseurl": " HTTP://box:1 "})", &Settings::ollama_base_url, "HTTP://box:1");
    for (auto const* none : {"http://a b", "http://", "http:///a", "ftp://a", "http://a\\u2003b"})
        check(std::string(R"({"OllamaBaseUrl": ")") + none + "\"}", &Settings::ollama_base_url,
              Settings().ollama_base_url);
    check(R"({"FfmpegBinaryFolder": "bin"})", &Settings::ffmpeg_folder, {});
    check(R"({"MaxFfmpegRetries": 7})", &Settings::max_ffmpeg_retries, 7);
    for (auto const* none : {"50", "300", "2.0"})
        check(std::string(R"({"MaxFfmpegRetries": )") + none + "}", &Settings::max_ffmpeg_retries, 3);

    auto expected = settings::default_settings();
    expected.legacy_imported = true;
    // Texts without a single setting still count as imported, with everything else at its default.
    for (auto const* nothing : {"\xEF\xBB\xBF{}", "plain text", "[1]", ""})
        EXPECT_EQ(map_old_settings(nothing), expected) << nothing;
}

TEST(OlderSettings, AreImportedAtTheFirstStartOnly) {
    LogLines lines;
    TemporaryFolder const folder;
    auto const file = folder.path() / "new/config.v2.json";
    auto const old =
        folder.file("old/config.json", R"({"Volume": 5, "FfmpegBinaryFolder": ")" + folder.path().string() +
                                           R"(", "WhisperModelFolder": "/no/such/folder"})");
    // The folder without the file comes first, to show that the search goes on to the next.
    fs::path const folders[] = {folder.path() / "missing", old.parent_path()};
    EXPECT_EQ(find_old_config(folders), old);
    auto const imported = import_on_first_start(file, folders);
    ASSERT_TRUE(imported);
    EXPECT_EQ(imported->volume, 5);
    EXPECT_EQ(imported->ffmpeg_folder, folder.path());
    EXPECT_EQ(imported->whisper_folder, std::nullopt);
    EXPECT_EQ(settings::load(file).first, *imported);
    EXPECT_EQ(lines.take(), std::vector{"INFO settings of the .NET version imported from " + old.string()});

    EXPECT_EQ(import_on_first_start(file, folders), std::nullopt);
    fs::remove(file);
    // The link leads nowhere, so a check that follows links would find nothing here. The import
    // must still count the name as taken.
    fs::create_symlink("nowhere", file);
    EXPECT_EQ(import_on_first_start(file, folders), std::nullopt);
    fs::remove(file);
    // Without an old file no new one is written either, so a later start can still import.
    EXPECT_EQ(import_on_first_start(file, std::span(folders).first(1)), std::nullopt);
    EXPECT_FALSE(fs::exists(file));
}

TEST(OlderSettings, AReimportKeepsThePresets) {
    TemporaryFolder const folder;
    auto const old = folder.file("old/config.json", R"({"Volume": 5})");
    auto const file =
        folder.file("config.v2.json", R"({"theme": "dark", "volume": 300, "onboarding_seen": true,
        "legacy_keys_imported": 1, "presets": [{"name": " a ", "command": "x"}, {"name": "b"}, 3]})");
    auto const imported = reimport_settings(old, file);
    ASSERT_TRUE(imported);
    // The name " a " is trimmed; the preset without a command and the bare 3 are dropped.
    EXPECT_THAT(imported->presets, ElementsAre(Preset{"a", "x"}));
    EXPECT_TRUE(imported->onboarding_seen);
    EXPECT_FALSE(imported->legacy_keys_imported);
    // Only some things outlive a reimport: the theme was dark in the file and is back at its
    // default.
    EXPECT_EQ(imported->theme, "auto");
    EXPECT_EQ(settings::load(file).first, *imported);
    EXPECT_EQ(reimport_settings(folder.path() / "missing", file), std::nullopt);
}

TEST(OlderSettings, AReimportSetsAnUnreadableFileAside) {
    LogLines lines;
    TemporaryFolder const folder;
    auto const old = folder.file("old/config.json", "{}");
    auto const file = folder.file("config.v2.json", R"({"presets": [{"name": "precious")");
    ASSERT_TRUE(reimport_settings(old, file));
    int kept = 0;
    // Counts the regular files that hold the old text. Exactly one must be left, under another
    // name, since the settings file itself can be loaded again.
    for (auto const& entry : fs::directory_iterator(folder.path()))
        kept += entry.is_regular_file() && read_file(entry.path()).find("precious") != std::string::npos;
    EXPECT_EQ(kept, 1);
    EXPECT_TRUE(settings::load(file).first.legacy_imported);
}

} // namespace
