/*
 * Maps each scenario to its steps, a picture's name with the checks that must be done for it. The
 * checks defined here ask a fixed question or open the settings; they share no state but the Stage
 * and Memory passed to them.
 */
#include "app/script/checks.h"

namespace AiSelkwin::script {

namespace {

constexpr std::string_view seek_question = "Seek the video to two seconds";

// A Check is a plain function pointer and can carry no question of its own, so each question has
// its function.
StepResult ask_to_cut(Stage& stage, Memory& memory) {
    return ask(stage, memory, "Cut the video from 1:00 to 2:00");
}
StepResult ask_to_seek(Stage& stage, Memory& memory) {
    return ask(stage, memory, seek_question);
}
StepResult ask_to_cut_first_second(Stage& stage, Memory& memory) {
    return ask(stage, memory, "Cut the first second of the video");
}

} // namespace

std::span<Step const> steps_of(Scenario scenario) {
    // A row is found by the scenario's number alone, so the rows must keep the order of the enum.
    // The table is static because the returned span points into it.
    static std::vector<std::vector<Step>> const table = {
        {{"01-empty.png", {}}},
        {{"02-video-open.png", {shows_video}}},
        {{"03-playing.png", {shows_video, plays}}},
        {{"08-playing-10s.png", {shows_video, plays}}},
        {{"04-subtitles.png", {shows_video, plays, shows_subtitle}}},
        {{"04-chat.png", {ask_to_cut, answers}}},
        {{"06-chat-seek.png",
          {shows_video, ask_to_seek, answers, shows_two_seconds, cut_is_there, reads_conversation_back}}},
        {{"07-compare.png", {shows_video, ask_to_seek, answers, shows_two_seconds, cut_is_there, compares}}},
        {{"09-retry-failed.png", {shows_video, ask_to_cut_first_second, command_fails}},
         {"10-retry-created.png", {retry_is_there}}},
        {{"05-settings.png", {opens_settings}}},
        {{"01-empty.png", {}},
         {"02-video-open.png", {open_video, shows_video}},
         {"03-playing.png", {plays}},
         {"04-chat.png", {ask_to_seek, answers}},
         {"05-action-card.png", {card_is_ready}},
         {"06-cut-file.png", {cut_is_there}},
         {"07-settings.png", {opens_settings}},
         {"08-about.png", {opens_about}}},
    };
    // at() throws for a number beyond the last row.
    return table.at(static_cast<std::size_t>(scenario));
}

// The limit itself counts: with a limit of 5 seconds, 4.9 give false and exactly 5 give true.
bool expired(gui::Instant since, std::chrono::seconds limit, gui::Instant now) {
    return now - since >= limit;
}

StepResult opens_settings(Stage& stage, Memory& memory) {
    // exchange sets the flag and returns its old value, so only the first call in a step opens the
    // settings. opens_about uses the same flag: within one step only one of the two would act.
    if (!std::exchange(memory.step.run_clicked, true))
        stage.open_settings(aiselkwin_core::chat::SettingsTab::General);
    return Done{};
}

StepResult opens_about(Stage& stage, Memory& memory) {
    if (!std::exchange(memory.step.run_clicked, true))
        stage.open_settings(aiselkwin_core::chat::SettingsTab::About);
    return Done{};
}

} // namespace AiSelkwin::script
