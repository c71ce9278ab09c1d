// The program's commands. The palette and the model give them, and one runner carries them out. The model also
// hears what became of them, some of it frames later.

#include "app/shell/app.h"
#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/i18n.h"

#include <fmt/format.h>
#include <system_error>
#include <utility>

namespace AiSelkwin::shell {

namespace {

namespace chat = core::chat;
namespace path_parts = core::path_parts;
namespace transport = session::transport;
using core::i18n::tr;

constexpr core::log::Logger logger{"AiSelkwin::app"};
constexpr std::string_view any_command = "app_command"; // as the conversation calls what went well

// Opening the listing is the whole test: a missing folder, a plain file or a refused one sets the
// error instead of throwing, while an empty folder counts as readable. It touches the disk, so it
// is called from a task and not within a frame.
bool can_be_listed(std::filesystem::path const& folder) {
    std::error_code error;
    std::filesystem::directory_iterator const listing(folder, error);
    return !error;
}

} // namespace

void App::run_palette(gui::Ui const& window) {
    // The empty asker marks the command as the user's own, so no outcome goes to the conversation.
    if (auto const command = palette_.show(window)) run_command(*command, {});
}

// Commands that are finished at once report through done(). Settings, folders and videos report
// later through their own functions, which therefore copy what they need of the command.
void App::run_command(chat::UiCommand const& command, Asker asked_by) {
    logger.info("command: {}", chat::name_of(command));
    context_.repaint();
    auto const done = [&] { tell(asked_by, any_command, {true, chat::text_of(command)}); };
    auto const set = [&](std::function<void(core::settings::Settings&)> const& alter) {
        change_setting(command, asked_by, alter);
    };
    // The same transport step takes two ways into the player: command_film() for one asked for in
    // the conversation, route_command() for the user's own.
    auto const play = [&](session::TransportCommand const& way) {
        asked_by ? player_.command_film(way) : player_.route_command(way);
    };
    core::match(
        command, [&](chat::SetTheme const& c) { set([&](auto& settings) { settings.theme = c.value; }); },
        [&](chat::SetLanguage const& c) { set([&](auto& settings) { settings.language = c.value; }); },
        [&](chat::SetProvider const& c) { set([&](auto& settings) { settings.active_provider = c.id; }); },
        [&](chat::SetModel const& c) {
            set([&](auto& settings) { settings.provider_models[settings.active_provider] = c.id; });
        },
        [&](chat::OpenFolder const& c) {
            // Without a path the user is asked for the folder, and the rest of this handler is
            // skipped.
            if (!c.path) return pick_folder();
            // The file browser moves at once; whether the folder can be read is found out
            // afterwards and only changes what the asker hears.
            files_.go_to_folder(*c.path);
            tell_if_readable(*c.path, command, asked_by);
        },
        [&](chat::OpenVideo const& c) { c.path ? open_asked_video(*c.path, asked_by) : pick_video(); },
        [&](chat::RefreshFiles) {
            // Refreshing means going to the present folder again. With no folder open, the asker
            // hears of a failure under the command's own name.
            if (auto const folder = files_.folder()) {
                files_.go_to_folder(*folder);
                tell_if_readable(*folder, command, asked_by);
            } else {
                tell(asked_by, "refresh_files", {false, std::string(tr("FileBrowser.Empty"))});
            }
        },
        [&](chat::PlayPause) { play(transport::Toggle{}); },
        [&](chat::SeekForward) { play(transport::Forward{}); },
        [&](chat::SeekBack) { play(transport::Rewind{}); },
        [&](chat::StopPlayback) { play(transport::Stop{}); },
        [&](chat::OpenSettings c) {
            open_settings(c.tab);
            done();
        },
        [&](chat::CloseSettings) {
            settings_page_.close();
            done();
        },
        [&](chat::ClearConversation) {
            // A request from the conversation is passed to the chat as a question; the user's own
            // clears at once, and a notice appears if that did not work.
            if (asked_by) return chat_.ask_to_clear(*asked_by);
            if (!chat_.clear_conversation()) notify(std::string(tr("Chat.NotCleared")));
        },
        [&](chat::UndoLast) { chat_.cards().undo().ask(chat_.player().film); });
}

// False when nobody reads it: the user gave the command, or another conversation is shown by now.
bool App::tell(Asker asked_by, std::string_view name, chat::ActionOutcome const& outcome) {
    context_.repaint();
    // The test of asked_by comes first because the row is dereferenced after it. For the user's
    // own commands this is false and nothing is reported.
    return asked_by && chat_.report_action_outcome(*asked_by, name, outcome);
}

// A changed setting holds at once, but whether it will after a restart turns out later.
void App::change_setting(chat::UiCommand const& command, Asker asked_by,
                         std::function<void(core::settings::Settings&)> const& alter) {
    // Nobody waits for the outcome of the user's own change, so no task is started.
    if (!asked_by) return settings_.change(alter);
    auto written = settings_.change_and_tell(alter);
    if (!written) written.emplace(); // closed: nothing is kept in this run
    // The first function waits for the write, away from the frame; the second gets the result and
    // reports it. The text is made now, since the command may be gone by then.
    later_outcomes_.start_another(
        "slk-command",
        [written = *std::move(written)](core::CancelToken const& token) mutable {
            // A cancelled wait or a closed channel gives no value and counts as not kept.
            return written.receive(token).value_or(false);
        },
        [this, asked_by, text = chat::text_of(command)](std::optional<bool> kept) {
            if (kept.value_or(false)) {
                tell(asked_by, any_command, {true, text});
                return;
            }
            // The failure is noted first, so that a notice is pending. If the conversation showed
            // the text, tell() is true and the notice is taken back; otherwise it remains for
            // show_settings_notices(). The outcome is still reported as done, because the setting
            // holds for this run.
            settings_.tell_failure();
            if (tell(asked_by, any_command,
                     {true, fmt::format("{} — {}", text, tr("Settings.SavedSessionOnly"))}))
                static_cast<void>(settings_.take_notice()); // once is enough
        });
}

void App::tell_if_readable(Path const& folder, chat::UiCommand const& command, Asker asked_by) {
    if (!asked_by) return; // the file browser shows it
    // Folder and command are copied into the task, as both references may end before it does. No
    // result counts as unreadable.
    later_outcomes_.start_another(
        "slk-command", [folder](core::CancelToken const&) { return can_be_listed(folder); },
        [this, asked_by, command](std::optional<bool> readable) {
            if (readable.value_or(false))
                tell(asked_by, any_command, {true, chat::text_of(command)});
            else
                tell(asked_by, chat::name_of(command), {false, std::string(tr("FileBrowser.Unreadable"))});
        });
}

void App::open_asked_video(Path const& video, Asker asked_by) {
    open_video({.video = video});
    if (!asked_by) return;
    // An entry that is still waiting is kept and the asker joins it. Two rows asking for the same
    // file while it opens give one path with two rows, and both hear the outcome.
    if (!asked_video_) asked_video_.emplace(AskedVideo{.path = video});
    asked_video_->asked_by.push_back(*asked_by);
}

// The model hears whether the video that it asked for can be seen.
void App::answer_asked_video() {
    // Runs in every frame. While the player is still opening, nothing happens and the question
    // stays for the next frame; each other status settles it.
    if (!asked_video_) return;
    auto const failed = [&](std::string reason) { finish_asked_video({false, std::move(reason)}); };
    core::match(
        player_.open_status(), [](ui::open_status::Opening) {},
        [&](ui::open_status::Empty) { failed(std::string(tr("Player.Unreadable"))); },
        [&](ui::open_status::Failed const& why) { failed(why.notice); },
        [&](ui::open_status::Loaded) {
            // This refers into asked_video_, which finish_asked_video() empties. The outcome's
            // text is therefore built from it before that call begins.
            auto const& asked = asked_video_->path;
            auto const film = player_.working_film();
            // Loaded alone does not prove success, since it may be the earlier film that is still
            // there; the paths have to match.
            if (film && path_parts::same(film->path(), asked))
                finish_asked_video({true, chat::text_of(chat::OpenVideo{asked})});
            else // the one before stayed
                failed(core::i18n::tr_args("Player.Missing", {path_parts::display(asked)}));
        });
}

void App::finish_asked_video(chat::ActionOutcome const& outcome) {
    // asked_video_ must hold a value here. It is emptied before anyone is told, so a call that
    // leads back to this question finds it settled.
    auto const asked = *std::exchange(asked_video_, std::nullopt);
    if (outcome.done) {
        chat_.asked_film_opened(player_.working_film());
    } else {
        logger.info("chat: action open_video failed: {}", path_parts::display(asked.path));
        chat_.asked_film_did_not_open(asked.path);
    }
    // Each asker gets the same outcome: a success under the general name, a failure under
    // "open_video".
    for (auto const asked_by : asked.asked_by)
        tell(asked_by, outcome.done ? any_command : "open_video", outcome);
}

// Another video is about to take its place.
void App::give_up_asked_video(Path const& next) {
    // Opening the same file again is no reason to give up, so those who asked for it go on
    // waiting.
    if (!asked_video_ || path_parts::same(asked_video_->path, next)) return;
    answer_asked_video(); // it may be there already
    // If the film was loaded already, the call above has reported it and emptied asked_video_.
    // Only a question that is still open, as during loading, is reported as replaced.
    if (asked_video_) finish_asked_video({false, std::string(tr("Card.VideoChanged"))});
}

} // namespace AiSelkwin::shell
