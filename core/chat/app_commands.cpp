/*
 * Keeps the table of program commands, with the kind of value each one takes, its fixed choices
 * and its texts for the palette and the model. The table is built on the first call of all(), and
 * find() looks rows up in it. The interface languages are taken from i18n::languages, both as
 * choices and, through listed(), as words in the description, so the two agree.
 */
#include "core/chat/app_commands.h"

#include "core/base/text.h"
#include "core/i18n.h"

#include <algorithm>

namespace aiselkwin_core::chat::app_commands {

namespace {

std::vector<Choice> interface_languages() {
    std::vector<Choice> choices;
    for (auto const& language : i18n::languages)
        choices.push_back({language.code, language.name_key});
    return choices;
}

} // namespace

// Needs at least one choice, since the first is read before the loop. A single choice comes back
// alone, and two are joined by "or".
std::string listed(std::span<Choice const> choices) {
    std::string text(choices.front().value);
    // The last choice is recognised by its address, which works because the subspan views the same
    // elements. For auto, light, dark the text grows from "auto" to "auto, light" to "auto, light
    // or dark".
    for (auto const& choice : choices.subspan(1))
        text.append(&choice == &choices.back() ? " or " : ", ").append(choice.value);
    return text;
}

std::span<AppCommandSpec const> all() {
    using enum AppCommandArg;
    // Allocated once and never destroyed, so rows and views into them stay valid even while other
    // static objects are being torn down. Choices are filled for the Choice and OptionalChoice
    // rows and left empty for the others. In open_settings, "general" must stay first: a missing
    // value stands for the first choice.
    static auto const& rows = *new std::vector<AppCommandSpec>{
        {"open_settings",
         OptionalChoice,
         {{"general", "Settings.TabGeneral"},
          {"provider", "Settings.TabProvider"},
          {"transcription", "Settings.TabTranscription"},
          {"about", "Settings.TabAbout"}},
         "Palette.OpenSettings",
         "opens the settings page, optionally on a tab: general (the default), provider (an AI provider's "
         "key or model), transcription (Whisper and the transcription settings), or about"},
        {"close_settings", None, {}, "Palette.CloseSettings", "closes the settings page"},
        {"set_theme",
         AppCommandArg::Choice,
         {{"auto", "Settings.ThemeAuto"}, {"light", "Settings.ThemeLight"}, {"dark", "Settings.ThemeDark"}},
         "Palette.SetTheme",
         "the window's theme: auto (the system's), light or dark"},
        {"set_language", AppCommandArg::Choice, interface_languages(), "Palette.SetLanguage",
         "the interface's language: " + listed(interface_languages())},
        {"set_provider",
         ProviderId,
         {},
         "Palette.SetProvider",
         "the AI provider of the next turns, by its id (openai, anthropic, gemini, ollama…); its API key "
         "stays where the user stored it"},
        {"set_model", ModelId, {}, "Palette.SetModel", "the model of the active provider, by its id"},
        {"open_folder",
         FolderPath,
         {},
         "Palette.OpenFolder",
         "shows an existing folder in the file browser (absolute, or relative to the video's folder)"},
        {"open_video",
         VideoPath,
         {},
         "Palette.OpenVideo",
         "opens an existing video or sound in the player (absolute, or relative to the video's folder); what "
         "you call after it, in the same answer too, is about that one"},
        {"refresh_files", None, {}, "Palette.RefreshFiles", "lists the file browser's folder again"},
        {"play_pause", None, {}, "Palette.PlayPause", "plays when paused, pauses when playing"},
        {"seek_forward", None, {}, "Palette.SeekForward", "jumps 10 seconds forward"},
        {"seek_back", None, {}, "Palette.SeekBack", "jumps 10 seconds back"},
        {"stop_playback", None, {}, "Palette.Stop", "stops the player, back at the start"},
        {"clear_conversation",
         None,
         {},
         "Palette.ClearConversation",
         "starts a new conversation: the messages are cleared, never without the user's confirmation"},
        {"undo_last",
         None,
         {},
         "Palette.UndoLast",
         "undoes the last action that created files: they go to the trash, never the video nor any file the "
         "action read, and never without the user's confirmation"},
    };
    return rows;
}

// "Set_Theme" finds set_theme. An unknown name gives null; otherwise the pointer refers to a row
// of the lasting table.
AppCommandSpec const* find(std::string_view name) {
    auto const rows = all();
    auto const row = std::ranges::find_if(
        rows, [&](AppCommandSpec const& spec) { return text::equal_ignoring_ascii_case(spec.name, name); });
    return row == rows.end() ? nullptr : &*row;
}

} // namespace aiselkwin_core::chat::app_commands
