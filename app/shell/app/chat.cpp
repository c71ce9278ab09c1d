// What passes between the conversation and the rest of the window.

#include "app/shell/app.h"
#include "core/whisper/cloud.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace AiSelkwin::shell {

namespace {

using core::settings::Settings;

std::optional<session::ProviderChoice> provider_of(Settings const& settings,
                                                   std::optional<std::string> const& address) {
    auto const* const entry = core::providers::catalog::entry_by_id(settings.active_provider);
    if (!entry) return std::nullopt;
    session::ProviderChoice choice{.entry = entry,
                                   .model = {},
                                   .local_server = settings.ollama_base_url,
                                   .address = address,
                                   .max_retries = settings.max_ffmpeg_retries};
    auto const chosen = settings.provider_models.find(settings.active_provider);
    if (chosen != settings.provider_models.end())
        choice.model = chosen->second;
    else if (entry->default_model)
        choice.model = std::string(*entry->default_model);
    return choice;
}

// The user's own requests, then those that fit the film.
std::vector<session::ReadyText> ready_texts(Settings const& settings, ui::PlayerView const& player) {
    std::vector<session::ReadyText> texts;
    for (auto const& [name, command] : settings.presets)
        texts.push_back({.label = name, .text = command});
    if (!player.previewing)
        for (auto const& chip : player.chips())
            texts.push_back({.label = chip.text, .text = chip.text});
    return texts;
}

} // namespace

void App::move_chat() {
    auto const provider =
        scripted_provider_ ? scripted_provider_ : provider_of(settings(), provider_address_);
    session::SpeechModelChoice const speech{settings().whisper_model_name, settings().whisper_folder};
    chat_.follow(player_.state());
    chat_.use(provider);
    chat_.use(speech);
    chat_.cards().use({.provider = provider,
                       .speech = speech,
                       .spoken_language = settings().transcribe_language,
                       .transcriber = core::whisper::transcription_choice(settings())});
    chat_.offer(ready_texts(settings(), player_));
    chat_.take_in(wishes_);
}

void App::mark_spans(session::wish::MarkSpans const& found) {
    std::vector<ui::TimelineMark> marks;
    std::ranges::transform(found.spans, std::back_inserter(marks), [](auto const& item) {
        return ui::TimelineMark{.start = item.start, .end = item.end};
    });
    player_.set_timeline_marks(found.film, std::move(marks));
}

} // namespace AiSelkwin::shell
