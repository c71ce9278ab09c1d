/*
 * Checks how settings are repaired, written to a file and read back. Repair works field by field
 * and replaces a value that is not allowed, whereas reading is strict about types and gives up the
 * whole file if one does not fit. Such a file is moved aside under a new name and the defaults
 * take its place. Since these events are told only through the log, the tests also compare the
 * lines that were logged.
 */
#include "core/settings.h"

#include "tests/support/log_lines.h"
#include "tests/support/temporary_folder.h"

#include <gmock/gmock.h>

namespace {

using namespace aiselkwin_core::settings;
using aiselkwin_tests::LogLines;
using aiselkwin_tests::read_file;
using aiselkwin_tests::TemporaryFolder;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

// Starts from the defaults, so a test changes one thing and whatever else differs afterwards is
// the work of normalise.
template <class Change> Settings repaired(Change&& change) {
    auto settings = default_settings();
    change(settings);
    normalise(settings);
    return settings;
}

// Field is deduced from the member pointer alone. With type_identity_t the values convert to it,
// so "fr" can be given for a string as well as for an optional, and {} means unset.
template <class Field>
void check(Field Settings::*field, std::type_identity_t<Field> value, std::type_identity_t<Field> expected) {
    auto const settings = repaired([&](Settings& s) { s.*field = value; });
    EXPECT_EQ(settings.*field, expected) << testing::PrintToString(value);
}

TEST(Settings, RepairKeepsWhatIsAllowed) {
    LogLines lines;
    // Case is forgiven for the language but blanks are not, and the theme must match exactly.
    check(&Settings::language, "fr", "fr");
    check(&Settings::language, "EN", "en");
    check(&Settings::language, " fr", "en");
    check(&Settings::theme, "dark", "dark");
    check(&Settings::theme, "Dark", "auto");
    // U+3000, the ideographic space, counts as blank. A name that is not blank is kept with its
    // blanks.
    check(&Settings::active_provider, " \u3000", "openai");
    check(&Settings::active_provider, " anthropic ", " anthropic ");
    check(&Settings::volume, 100, 100);
    // Out of range means back to the default, not to the nearest limit: 101 becomes 80 and not
    // 100.
    check(&Settings::volume, 101, 80);
    check(&Settings::max_ffmpeg_retries, 0, 0);
    check(&Settings::max_ffmpeg_retries, 11, 3);
    check(&Settings::whisper_model_name, " TINY ", " TINY ");
    check(&Settings::cloud_transcribe_provider, " groq ", "groq");
    check(&Settings::transcribe_language, " FR ", "fr");
    check(&Settings::transcribe_language, "deu", "deu");
    // Codes of two or three letters pass, so "auto" is too long, "x" too short, and a digit or a
    // hyphen rules a code out.
    for (auto const* code : {"auto", "", "x", "fra1", "pt-BR"})
        check(&Settings::transcribe_language, code, {});
    check(&Settings::update_last_checked, "2024-02-29", "2024-02-29");
    // The day must exist, as 29 February does in 2024, and the text must have the exact form.
    for (auto const* date : {"2025-02-30", "yesterday", "2025-02-28x", "2025-2-28-1", "-025-02-28"})
        check(&Settings::update_last_checked, date, {});
    check(&Settings::window_size, WindowSize{16384, 1}, WindowSize{16384, 1});
    // Both sides of a window must be at least 1, and 16384 is the largest size or offset, in
    // either direction.
    check(&Settings::window_size, WindowSize{0, 600}, {});
    check(&Settings::window_position, WindowPosition{-16384, 16384}, WindowPosition{-16384, 16384});
    check(&Settings::window_position_px, WindowPosition{-32768, 0}, {});
    check(&Settings::last_video, LastVideo{{}, 5}, {});
    // The defaults have to pass their own repair unchanged.
    EXPECT_EQ(repaired([](Settings&) {}), default_settings());
    EXPECT_THAT(lines.take(), IsEmpty());

    // Unlike the silent repairs above, these two are logged, one line each.
    check(&Settings::whisper_model_name, "ggml-huge.bin", "ggml-base.bin");
    check(&Settings::cloud_transcribe_provider, "Groq", {});
    EXPECT_THAT(lines.take(), ElementsAre(HasSubstr("Whisper model"), HasSubstr("consent is dropped")));
}

TEST(Settings, PresetsHaveUniqueUsableNames) {
    LogLines lines;
    auto settings = repaired([](Settings& s) {
        // " a " is trimmed to "a", and the later of two equal names wins, so "y" replaces "x". The
        // preset without a command and the one without a name are dropped.
        s.presets = {{"a", "x"}, {"b", ""}, {" a ", "y"}, {"", "z"}};
    });
    EXPECT_THAT(settings.presets, ElementsAre(Preset{"a", "y"}));
    EXPECT_EQ(lines.take().size(), 2u);

    EXPECT_TRUE(upsert_preset(settings, "A", " z "));
    // Replaces the command of "a" in its place, whereas "A" is another name and was added at the
    // end.
    EXPECT_TRUE(upsert_preset(settings, " a ", "w"));
    EXPECT_FALSE(upsert_preset(settings, "a", " \t"));
    EXPECT_THAT(settings.presets, ElementsAre(Preset{"a", "w"}, Preset{"A", " z "}));

    std::string name;
    // 40 characters but 80 bytes in UTF-8: the limit counts characters.
    for (int i = 0; i < 40; ++i)
        name += "é";
    EXPECT_TRUE(check_preset_name(name));
    EXPECT_FALSE(check_preset_name(name + "é"));
    // Besides the tab, the Unicode line separators U+2028 and U+0085 are refused.
    for (auto const* bad : {"a\tb", "a\u2028b", "a\u0085b"})
        EXPECT_FALSE(check_preset_name(bad));
}

TEST(SettingsFile, TheDefaultsHaveOneForm) {
    TemporaryFolder const folder;
    // The folder "config" does not exist yet; save has to create it.
    auto const path = folder.path() / "config" / "config.v2.json";
    ASSERT_TRUE(save(default_settings(), path));
    // The order of the keys is fixed. Some unset fields are written as null, while others, such as
    // presets, last_video and window_position_px, are left out.
    EXPECT_EQ(read_file(path), R"({
  "language": "en",
  "theme": "auto",
  "active_provider": "openai",
  "provider_models": {},
  "last_browsed_path": null,
  "volume": 80,
  "whisper_model_name": "ggml-base.bin",
  "ollama_base_url": "http://localhost:11434",
  "ffmpeg_folder": null,
  "whisper_folder": null,
  "transcribe_language": null,
  "max_ffmpeg_retries": 3,
  "legacy_imported": false,
  "legacy_keys_imported": false,
  "update_dismissed_version": null,
  "update_last_checked": null,
  "window_size": null,
  "window_position": null
})");
}

TEST(SettingsFile, EverythingComesBackButPathsThatAreNoText) {
    LogLines lines;
    TemporaryFolder const folder;
    auto const path = folder.path() / "config.v2.json";
    // A missing file is a first start and not a failure.
    EXPECT_TRUE(std::holds_alternative<Fresh>(load(path).second));

    Settings settings;
    settings.language = "es";
    settings.provider_models = {{"openai", "m \"1\""}, {"anthropic", "é\n"}};
    settings.last_browsed_path = "/films/été";
    settings.transcribe_language = "fr";
    settings.cloud_transcribe_provider = "groq";
    settings.onboarding_seen = true;
    settings.update_last_checked = "2026-01-31";
    settings.window_size = {{1200, 700}};
    settings.window_position = {{-5, 10}};
    settings.window_position_px = {{-10, 20}};
    settings.reopen_last_video = false;
    // The largest 64-bit number would be rounded if it passed through a floating-point value.
    settings.last_video = {{"/films/a.mp4", UINT64_MAX}};
    settings.presets = {{"smaller", " -crf 30 "}};
    ASSERT_TRUE(save(settings, path));
    auto [back, outcome] = load(path);
    EXPECT_TRUE(std::holds_alternative<Loaded>(outcome));
    EXPECT_EQ(back, settings);
    EXPECT_THAT(lines.take(), IsEmpty());

    // JSON text must be UTF-8, so this path cannot be written. Saving still succeeds, and the
    // whole last_video is missing afterwards, its position included.
    settings.last_video->path = "/films/\xff.mp4";
    ASSERT_TRUE(save(settings, path));
    EXPECT_EQ(lines.take(),
              std::vector<std::string>{"WARN settings: a non-UTF-8 path was omitted from the file"});
    settings.last_video.reset();
    EXPECT_EQ(load(path).first, settings);
}

TEST(SettingsFile, ReadsWhatMeansSomethingAndSetsTheRestAside) {
    // An array gives the fields in their order, here language, theme, provider and models.
    // Repeated keys are accepted in unknown fields and in provider_models but not among known
    // fields. A volume of 150 is read and repaired later, while 300, -1 and 80.0 do not fit the
    // field's type and spoil the file. One byte order mark is skipped, a second is not.
    struct {
        std::string text;
        bool usable;
    } const cases[] = {
        {"{}", true},
        {"[]", true},
        {"\xEF\xBB\xBF{\"theme\": \"dark\"} \r\n\n", true},
        {R"({"volume": 150, "new": {"a": 1, "a": 2}, "new": 1})", true},
        {R"({"provider_models": {"a": "1", "a": "2"}, "ffmpeg_folder": null, "last_video": null})", true},
        {R"(["fr", "dark", "grok", {"name": "m"}])", true},
        {R"({"presets": [["n", "c"], {"name": "m", "command": "d", "more": 1}]})", true},
        {"", false},
        {"\xEF\xBB\xBF", false},
        {"\xEF\xBB\xBF\xEF\xBB\xBF{}", false},
        {"{} {}", false},
        {"3", false},
        {R"({"volume": 300})", false},
        {R"({"volume": 80.0})", false},
        {R"({"volume": -1})", false},
        {R"({"volume": null})", false},
        {R"({"language": null})", false},
        {R"({"provider_models": null})", false},
        {R"({"theme": "dark", "theme": "dark"})", false},
        {R"({"window_size": [1, 2, 3]})", false},
        {R"({"window_size": [-1, 2]})", false},
        {R"({"last_video": {"path": "/a"}})", false},
        {R"({"last_video": {"path": "/a", "position_ms": 1, "path": "/b"}})", false},
        {R"({"presets": [{"name": "n"}]})", false},
        {R"({"presets": [["n", "c", "x"]]})", false},
        {R"([1])", false},
    };
    LogLines lines;
    for (auto const& c : cases) {
        TemporaryFolder const folder;
        auto const path = folder.file("config.v2.json", c.text);
        auto const [settings, outcome] = load(path);
        EXPECT_EQ(std::holds_alternative<Loaded>(outcome), c.usable) << c.text;
        // Taken for usable cases too, so their lines are not counted in the next case.
        auto const log = lines.take();
        if (c.usable) continue;
        EXPECT_EQ(settings, default_settings()) << c.text;
        // The file is kept byte for byte, so the user can still recover what it held.
        EXPECT_EQ(read_file(std::get<SetAside>(outcome).kept_as.value()), c.text);
        EXPECT_FALSE(fs::exists(path));
        EXPECT_THAT(log, ElementsAre(HasSubstr("unparsable"), HasSubstr("kept as"))) << c.text;
    }
}

TEST(SettingsFile, NothingThatWasSetAsideIsReplaced) {
    TemporaryFolder const folder;
    // Five files are set aside in quick succession, and equal names would collapse in the set.
    std::set<fs::path> kept;
    for (int i = 0; i < 5; ++i)
        kept.insert(std::get<SetAside>(load(folder.file("config.v2.json", "?")).second).kept_as.value());
    EXPECT_EQ(kept.size(), 5u);
    for (auto const& path : kept)
        EXPECT_THAT(path.filename(), StartsWith("config.v2.json.corrupt-"));

    // Something that cannot even be opened as a file is moved out of the way like broken text.
    fs::create_directory(folder.path() / "config.v2.json"); // cannot be read
    EXPECT_TRUE(std::get<SetAside>(load(folder.path() / "config.v2.json").second).kept_as);
}

} // namespace
