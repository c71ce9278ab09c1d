// What passes between the conversation and the rest of the window.

#include "app/shell/app.h"
#include "core/base/log.h"
#include "core/base/result.h"
#include "core/i18n.h"
#include "core/whisper/cloud.h"

#include <algorithm>
#include <chrono>
#include <iterator>
#include <utility>

namespace AiSelkwin::shell {

namespace {

using core::settings::Settings;

constexpr core::log::Logger logger{"AiSelkwin::ui::chat_view"};

// Without a catalog entry for the active provider there is no choice at all, and the caller passes
// the empty value on.
std::optional<session::ProviderChoice> provider_of(Settings const& settings,
                                                   std::optional<std::string> const& address) {
    auto const* const entry = core::providers::catalog::entry_by_id(settings.active_provider);
    if (!entry) return std::nullopt;
    session::ProviderChoice choice{.entry = entry,
                                   .model = {},
                                   .local_server = settings.ollama_base_url,
                                   .address = address,
                                   .max_retries = settings.max_ffmpeg_retries};
    // The user's model for this provider comes first, then the catalog's default, else the field
    // stays as it was initialised. If only provider "a" has a stored model "m1", then "a" gives
    // "m1" and "b" gives its own default.
    auto const chosen = settings.provider_models.find(settings.active_provider);
    if (chosen != settings.provider_models.end())
        choice.model = chosen->second;
    else if (entry->default_model)
        choice.model = std::string(*entry->default_model);
    return choice;
}

} // namespace

// Built anew on each call, so a changed setting counts from the next one. A scripted provider
// replaces the one from the settings as a whole; speech and language still come from the settings.
session::Choices App::choices() const {
    return {.provider = scripted_provider_ ? scripted_provider_ : provider_of(settings(), provider_address_),
            .speech = {settings().whisper_model_name, settings().whisper_folder},
            .spoken_language = settings().transcribe_language,
            .transcriber = core::whisper::transcription_choice(settings())};
}

session::ChatServices App::with_choices(session::ChatServices services) const {
    // The services keep a function and not a copy of the choices, so later changes are seen. It
    // holds this, so it must not be called once the application is gone.
    services.choices = [this] { return choices(); };
    return services;
}

// The user's own requests, then those that fit the film.
std::vector<ui::chat::ReadyText> App::ready_texts() const {
    // Presets come first and keep a label apart from their text; a chip is its own label. Nothing
    // is merged: a preset and a chip with the same text both appear.
    std::vector<ui::chat::ReadyText> texts;
    for (auto const& [name, command] : settings().presets)
        texts.push_back({.label = name, .text = command});
    for (auto const& chip : player_.chips())
        texts.push_back({.label = chip.text, .text = chip.text});
    return texts;
}

// The conversation gets this frame's player state before it takes in what has arrived, so answers
// are handled against the present film. An empty card name leaves the player's own value in place.
void App::move_chat() {
    auto player = player_.state();
    if (!graphics_card_.empty()) player.display_gpu = graphics_card_;
    chat_.follow(std::move(player));
    chat_.take_in(wishes_);
}

// Only of works that take a while, and only when the user is elsewhere.
void App::tell_of_work(session::wish::WorkEnded const& work) {
    // The cast cuts off fractions: with a limit of 30 s, a work of 29.9 s counts as 29 and is not
    // told, while one of exactly 30 s is.
    auto const took = std::chrono::duration_cast<std::chrono::seconds>(work.took);
    if (context_.window().active || took < long_work_) return;
    logger.info("chat: {} ended after {} s while the window was elsewhere: noticed", work.label,
                took.count());
    context_.ask(gui::RequestAttention{});
    context_.repaint();
    tell_desktop_(std::string(core::i18n::tr("App.Title")),
                  core::i18n::tr_args(work.failed ? "Jobs.FailedNotice" : "Jobs.DoneNotice",
                                      {work.label, work.target}));
}

// Every work has its lines in the log; how it ended is also shown for a moment.
void App::record(session::ActivityEvent const& event) {
    using namespace session::activity;
    // The log gets the event before any notice is chosen, so kinds without a toast are still
    // recorded.
    log_.push(event, context_.now());
    auto const show = [&](std::string_view key, std::string const& what) {
        notify(core::i18n::tr_args(key, {what}));
    };
    // The last handler takes whatever the three before it do not name. A new kind of event
    // therefore compiles without a change here and is only logged.
    core::match(
        event, [&](Created const& created) { show("Toast.Created", created.file); },
        [&](Failed const& failed) { show("Toast.Failed", failed.reason); },
        [&](Refused const& refused) { show("Toast.Refused", refused.reason); }, [](auto const&) {});
}

// Only start and end of each span are passed on, together with the film they were found in. No
// spans give an empty list of marks.
void App::mark_spans(session::wish::MarkSpans const& found) {
    std::vector<ui::TimelineMark> marks;
    std::ranges::transform(found.spans, std::back_inserter(marks), [](auto const& item) {
        return ui::TimelineMark{.start = item.start, .end = item.end};
    });
    player_.set_timeline_marks(found.film, std::move(marks));
}

} // namespace AiSelkwin::shell
