/*
 * Takes up the link to the sound card when it arrives and keeps the volume apart from it, so that
 * the volume outlasts any one card. await stores the pending answer, poll hands the link out once,
 * and renew clears a lost link so that a new one can be asked for.
 */
#include "app/ui/player/sound_card.h"

#include "core/base/log.h"

#include <algorithm>

namespace AiSelkwin::ui {

using namespace aiselkwin_core;

namespace {
constexpr log::Logger logger{"AiSelkwin::ui::player_view"};
}

void PlayerSound::await(Answer answer) {
    answer_ = std::move(answer);
    waiting_since_.reset();
}

std::optional<PlayerSound::Link> PlayerSound::poll(gui::Context& context) {
    constexpr std::chrono::seconds longest(10);
    if (!answer_) return std::nullopt;
    auto answer = answer_->try_receive();
    if (!waiting_since_) waiting_since_ = context.now();
    if (!answer && answer.error() == Nothing::Yet) {
        // The ten seconds count from the first poll, not from await. Four seconds in, a repaint is
        // ordered for six seconds later, so the wait ends even if nothing else draws.
        auto const left = *waiting_since_ + longest - context.now();
        if (left.count() > 0) {
            context.repaint_after(left);
            return std::nullopt;
        }
        logger.warn("the sound output did not answer within 10s: the video plays muted");
    }
    answer_.reset();
    link_ = answer ? *std::move(answer) : std::nullopt;
    had_none_ = !link_;
    if (link_) {
        logger.info("the sound output is open");
        link_->set_volume(volume_);
    }
    return link_;
}

bool PlayerSound::renew() {
    // While the first answer is pending neither condition holds, so no second card is asked for.
    if (!had_none_ && !(link_ && link_->clock().lost)) return false;
    logger.info("the sound output is lost: asking for a new one");
    link_.reset();
    had_none_ = false;
    return true;
}

void PlayerSound::set_volume(std::uint8_t percent) {
    volume_ = std::min<std::uint8_t>(percent, 100);
    if (link_) link_->set_volume(volume_);
}

} // namespace AiSelkwin::ui
