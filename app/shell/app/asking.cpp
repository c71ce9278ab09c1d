// What the application asks of the desktop for its views: files, folders and the sound card.

#include "app/shell/app.h"
#include "core/base/extensions.h"
#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/base/thread.h"
#include "core/i18n.h"
#include "core/subtitles/transcript.h"

namespace AiSelkwin::shell {

namespace {

using core::i18n::tr;
using platform::dialogs::FileFilter;

constexpr core::log::Logger logger{"AiSelkwin::app"};

} // namespace

// The chosen file comes back frames later: Dialogs keeps the callback and runs it from take_in(),
// so nothing here waits for the user.
void App::pick_video() {
    FileFilter videos{.name = std::string(tr("Player.Videos")), .extensions = {}};
    // The extensions come from the shared table, so a video extension added there is offered here
    // without another edit.
    for (auto const& row : core::media::extensions::table())
        if (row.kind == core::media::MediaKind::Video) videos.extensions.emplace_back(row.extension);
    // "video" is the key under which Dialogs keeps the question. While that dialog is open, a
    // second call changes nothing and its callback is dropped.
    dialogs_.start("video",
                   {.title = std::string(tr("Player.PickTitle")),
                    .filter = std::move(videos),
                    .start = settings().last_browsed_path},
                   [this](Path const& video) { open_video({.video = video}); });
}

void App::pick_subtitle() {
    // Read when the dialog opens, to start beside the film. With no video loaded there is no start
    // folder to suggest.
    auto const video = player_.video();
    dialogs_.start("subtitle",
                   {.title = std::string(tr("Player.SubtitlePickTitle")),
                    .filter = FileFilter{std::string(tr("Player.Subtitles")), {"srt", "vtt", "ass", "ssa"}},
                    .start = video ? core::path_parts::parent(*video) : std::nullopt},
                   [this](Path const& file) {
                       // The chosen file is checked here whatever the dialog's filter let through;
                       // an unsupported one ends in a notice and never reaches the player.
                       if (!core::subtitles::transcript::subtitle_kind(file))
                           return notify(std::string(tr("Player.SubtitleUnsupported")));
                       player_.load_subtitle_file(file); // later, while a preview is shown
                   });
}

void App::pick_folder() {
    dialogs_.start(
        "folder", {.title = std::string(tr("FileBrowser.PickTitle")), .filter = {}, .start = files_.folder()},
        [this](Path const& folder) { files_.go_to_folder(folder); });
}

void App::pick_ffmpeg_folder() {
    dialogs_.start("ffmpeg", {.title = std::string(tr("FfmpegSetup.PickTitle")), .filter = {}, .start = {}},
                   [this](Path const& folder) {
                       // Checked when the folder arrives and not when the dialog opens, since the
                       // state of ffmpeg may have changed in between.
                       if (ffmpeg_.downloaded()) {
                           logger.info("the folder {} is ignored: ffmpeg is being downloaded",
                                       core::path_parts::display(folder));
                           return;
                       }
                       // Only settings_folder is set; the rest of the search keeps its defaults.
                       core::ffmpeg::locate::FfmpegSearch search;
                       search.settings_folder = folder;
                       ffmpeg_.start_locate(std::move(search), folder,
                                            std::string(tr("FfmpegSetup.NotInFolder")));
                   });
}

void App::pick_output_folder(core::jobs::CardId card) {
    // A card that is gone gets no dialog. The callback keeps the card's id and not this pointer,
    // because the card may be gone before the user answers.
    auto const* const chosen_for = chat_.cards().find(card);
    if (!chosen_for) return;
    // All cards share the purpose "output". If the dialog of card 3 is open when card 5 asks, the
    // second question is dropped and the folder goes to card 3.
    dialogs_.start("output",
                   {.title = std::string(tr("Card.SaveElsewhereTitle")),
                    .filter = {},
                    .start = chosen_for->film->folder},
                   [this, card](Path const& folder) { chat_.cards().save_in(card, folder); });
}

// A lost device is replaced by the one that is the default now. The old one may take its time to close.
void App::renew_sound() {
    // Stays empty when there was no old output, so the new one is given nothing to wait for.
    core::Receiver<platform::audio::Closed> closed;
    if (sound_) {
        logger.info("the sound output is lost or absent: opening a new one");
        // Nothing is sent over this channel. The signal ends with the thread's function, after
        // old->reset() has returned, and that end is what the receiver can notice.
        auto [signal, receiver] = core::channel<platform::audio::Closed>();
        closed = std::move(receiver);
        // Shared between this block and the thread's function. If no thread starts, this block
        // holds the last reference, and the output closes here when the block ends.
        auto const old = std::make_shared<std::optional<platform::audio::SoundOutput>>(std::move(sound_));
        auto const thread =
            core::start_thread("slk-sound-close", [old, signal = std::move(signal)] { old->reset(); });
        if (!thread)
            logger.warn("no thread to close the old sound output ({}): closing it on the window's thread",
                        thread.error().detail);
    }
    // Moving out of the optional left it engaged with a moved-from output, which goes before the
    // new one is built.
    sound_.reset();
    sound_.emplace(wake_, std::move(closed));
    // The link moves on to the player while the output itself stays in sound_, so an output can
    // give its link away only once.
    player_.await_sound(std::move(sound_->link));
}

} // namespace AiSelkwin::shell
