// Pictures for the model: frames of the film, taken for the user or at the model's own wish, and files that the
// user dropped.

#include "app/session/chat_view.h"

#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/chat/prompt.h"
#include "core/i18n.h"
#include "core/vision/capture.h"

#include <utility>

namespace AiSelkwin::session {

namespace {

namespace capture = core::vision::capture;
using core::i18n::tr;

constexpr core::log::Logger logger{"AiSelkwin::ui::chat_view"};
constexpr std::uint32_t widest_frame = 1280;

} // namespace

void ChatView::capture_frame() {
    start_capture(false, player_.position);
}

void ChatView::start_capture(bool for_model, core::Duration position) {
    // capture_ is one slot shared by the user's and the model's captures. It stays filled until
    // the capture fails, its picture reaches the composer, or send_capture takes it, so a finished
    // frame that still waits for its turn also holds back a new capture.
    if (capture_) {
        logger.info("chat: a capture is already running; this one is not started");
        return;
    }
    if (!player_.film) {
        rows_.append(RowKind::Error, std::string(tr("Chat.NoVideoForCapture")));
        return;
    }
    if (!player_.ffmpeg) {
        logger.warn("chat: no ffmpeg to capture a frame with");
        rows_.append(RowKind::Error, std::string(tr("Chat.CaptureFailed")));
        return;
    }
    logger.info("chat: frame capture started ({})", for_model ? "for the model" : "camera");
    // The film is kept with the request because another may be open when the picture arrives.
    // send_capture then describes this film to the model, not the one on screen.
    capture_ = Capture{.film = player_.film, .for_model = for_model};
    // The worker gets its own copies of both paths and of the position, so it reads nothing of
    // player_ while the film plays on or changes.
    tasks_.start(
        "slk-capture",
        [ffmpeg = *player_.ffmpeg, film = player_.film->path(), position](core::CancelToken const& token) {
            auto picture =
                capture::capture_args(ffmpeg, film, position, widest_frame, capture::Encoding::Png, token);
            if (picture) return std::optional(composer_image(*std::move(picture)));
            logger.warn("chat: frame capture failed: {}", capture::capture_error_text(picture.error()));
            return std::optional<ComposerImage>();
        },
        [this](std::optional<std::optional<ComposerImage>> picture) {
            // The outer optional is empty when the task delivered no result, the inner one when
            // the capture itself failed. Both become the same empty picture here.
            take_capture(std::move(picture).value_or(std::nullopt));
        });
}

void ChatView::take_capture(std::optional<ComposerImage> picture) {
    if (!picture) {
        capture_.reset();
        rows_.append(RowKind::Error, std::string(tr("Chat.CaptureFailed")));
        return;
    }
    logger.info("chat: frame captured ({} bytes)", picture->image.data.size());
    // A frame for the model stays in capture_ until send_capture finds the right moment. The
    // user's frame joins the message being written, and the slot is free at once.
    if (capture_->for_model) {
        capture_->picture = std::move(picture->image);
        return;
    }
    composer.images.push_back(*std::move(picture));
    capture_.reset();
}

// The model looks at its frame in a turn of its own, once the one that asked for it is over.
void ChatView::send_capture() {
    // As long as one of these conditions holds back the turn, the picture stays where it is and a
    // later call tries again.
    if (!capture_ || !capture_->picture || !idle() || player_.opening) return;
    auto taken = std::exchange(capture_, std::nullopt).value();
    rows_.append(RowKind::Note, std::string(tr("Chat.FrameCaptured")));
    // No typed message is set, so if this turn fails, give_back has nothing to put into the
    // composer.
    start_turn({.text = std::string(core::chat::prompt::captured_frame_text),
                .images = {*std::move(taken.picture)},
                .player = state_for(taken.film),
                .of_capture = true});
}

void ChatView::attach_pictures(std::vector<Path> files) {
    if (files.empty()) return;
    using Attached = std::variant<ComposerImage, Path>; // the path of a file that is no picture
    // Results are sent file by file, in the order of the drop. Of three files with a text file in
    // the middle, the composer gets two pictures and the chat one note. Cancelling takes effect
    // between two files, not within the loading of one.
    tasks_.start_another<Attached>(
        "slk-pictures",
        [files = std::move(files)](core::CancelToken const& token, core::Sender<Attached> const& attached) {
            for (auto const& file : files) {
                core::throw_if_cancelled(token);
                auto picture = capture::load_attachment(file);
                if (picture) {
                    attached.send(composer_image(*std::move(picture)));
                    continue;
                }
                logger.info("chat: dropped file refused: {}",
                            capture::attachment_error_text(picture.error()));
                attached.send(file);
            }
        },
        [this](Attached attached) {
            if (auto* const picture = std::get_if<ComposerImage>(&attached)) {
                logger.info("chat: image dropped ({} bytes)", picture->image.data.size());
                composer.images.push_back(std::move(*picture));
                return;
            }
            auto const name = core::path_parts::file_name(std::get<Path>(attached)).value_or("");
            rows_.append(RowKind::Note,
                         core::i18n::tr_args("Chat.NotAnImage", {core::path_parts::display(name)}));
        },
        [](auto const&) {});
}

} // namespace AiSelkwin::session
