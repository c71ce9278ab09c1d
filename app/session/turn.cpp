/*
 * Runs one question from request to finished answer, on the calling thread. It first gathers what
 * the system prompt tells the model: ffmpeg's catalog, the videos nearby, the hardware encoders,
 * the speech model and which tools are offered. Then it settles the key and the address, and hands
 * the session to the tool loop, whose pieces, notices and findings go out through the events. Most
 * of the gathering falls back to an empty value when something is missing, while a provider,
 * client or loop that fails ends the turn with an error.
 */
#include "app/session/turn.h"

#include "app/session/turn/film.h"
#include "core/base/local_time.h"
#include "core/base/log.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/base/thread.h"
#include "core/ffmpeg/hw.h"
#include "core/net/client.h"
#include "core/providers/vision.h"
#include "core/runtime.h"
#include "core/whisper_models.h"

#include <chrono>
#include <utility>

namespace AiSelkwin::session {

namespace {

namespace providers = core::providers;
namespace hw = core::ffmpeg::hw;
using core::chat::session::SessionError;
using core::ffmpeg::catalog::Catalog;
using providers::ProviderError;

constexpr core::log::Logger logger{"AiSelkwin::ui::chat_view"};

// The turn never waits for the probe, which fills what later turns read.
std::optional<std::vector<std::string>> hardware_encoders(std::filesystem::path const& ffmpeg,
                                                          std::shared_ptr<Catalog const> const& catalog) {
    auto const known = hw::cached_encoders(ffmpeg, catalog->encoders);
    bool const worth_probing = hw::has_unprobed_hardware(ffmpeg, catalog->encoders);
    if (!known || worth_probing) {
        // The thread gets copies of both, because the parameters are references into a turn that
        // may be over before the probe is.
        auto const probe = core::start_thread(
            "slk-hw-probe", [ffmpeg, catalog] { hw::probe_hardware_encoders(ffmpeg, catalog->encoders); });
        if (!probe) logger.warn("chat: the hardware encoders were not probed: {}", probe.error().detail);
    }
    // An empty list counts as an answer only when no hardware is left to probe; until then the
    // result is "not known" and not "none". A list with entries is used at once, even while a new
    // probe runs.
    if (!known || (known->empty() && worth_probing)) return std::nullopt;
    return known;
}

std::optional<std::string> installed_speech_model(SpeechModelChoice const& choice) {
    auto const* model = core::whisper::find_model(choice.name);
    // A name that is not in the list of models falls back to the base model, so the result can
    // differ from what the settings say.
    if (!model) model = core::whisper::find_model("ggml-base.bin");
    auto const folder = core::whisper::models_dir(choice.folder);
    if (!model || !folder) return std::nullopt;
    auto const status = core::whisper::installed_model(*model, *folder);
    // The model is named only if its status is Installed; any other status counts as having none.
    return std::holds_alternative<core::whisper::Installed>(status) ? std::optional(std::string(model->name))
                                                                    : std::nullopt;
}

// ffmpeg listens to no token while it lists what it can do: a turn that is stopped leaves it behind.
std::shared_ptr<Catalog const> catalog_of(TurnRequest const& request, core::CancelToken const& token) {
    // An empty catalog stands in when there is no ffmpeg or no answer came. run_turn takes it as a
    // sign to offer the loop no ffmpeg.
    if (!request.ffmpeg) return std::make_shared<Catalog const>();
    core::runtime::Inquiry<std::shared_ptr<Catalog const>> catalog(
        "slk-catalog", [catalogs = request.services.catalogs,
                        ffmpeg = *request.ffmpeg](core::CancelToken const&) { return catalogs->of(ffmpeg); });
    return catalog.answer(token).value_or(std::make_shared<Catalog const>());
}

// Asked anew for each turn, since works and people add films to the folder. A slow disk is not waited for long.
std::vector<core::media::FolderVideo> videos_beside(Film const& film, core::CancelToken const& token) {
    if (!film) return {};
    auto listing =
        core::runtime::spawn_cancellable("slk-folder", {}, [path = film->path()](core::CancelToken const&) {
            return core::media::videos_around(path);
        });
    // A listing that cannot start, or takes longer than two seconds, only costs the prompt its
    // list of videos; the turn goes on.
    if (!listing) return {};
    return listing->result.receive_for(std::chrono::seconds(2), token)
        .value_or(std::vector<core::media::FolderVideo>());
}

std::expected<std::optional<core::SecretText>, ProviderError> read_key(TurnRequest const& request,
                                                                       core::CancelToken const& token) {
    auto const& entry = *request.provider.entry;
    // An empty optional means "go on without a key", and an error ends the turn. Without a key
    // store the result is the former, whatever the entry needs.
    if (!request.services.keys || entry.auth == providers::AuthKind::None) return std::nullopt;
    auto key = request.services.keys->get_key(entry.id, core::secrets::Prompt::Allowed, token);
    if (key) return *std::move(key);
    logger.warn("chat: the key of {} could not be read: {}", entry.id, core::secrets::text_of(key.error()));
    // Who needs no key is not held up by a desktop without a keyring.
    if (entry.key != providers::KeyNeed::Required) return std::nullopt;
    return std::unexpected(providers::KeyUnavailable{});
}

std::expected<providers::ActiveProvider, ProviderError> provider_of(TurnRequest const& request,
                                                                    core::CancelToken const& token) {
    auto const& choice = request.provider;
    auto key = TRY(read_key(request, token));
    // A given address goes before the entry's own and the local server's, and skips the lookup
    // that could fail. The key is read in both cases.
    if (choice.address)
        return providers::ActiveProvider{
            .base_url = *choice.address, .api_key = std::move(key), .entry = choice.entry};
    auto provider = providers::active_provider(*choice.entry, choice.local_server, std::move(key));
    if (!provider)
        logger.warn("chat: no server address for {}: {}", choice.entry->id,
                    providers::text_of(provider.error()));
    return provider;
}

} // namespace

// provider.entry, provider.model and session must be set, as they are used here without a check.
// The request is taken by value because its text and images are moved into the loop.
TurnOutcome run_turn(TurnRequest request, core::Sender<TurnEvent> const& events,
                     core::CancelToken const& token) {
    auto const& [entry, model, local_server, address, max_retries] = request.provider;
    auto const catalog = catalog_of(request, token);
    // Decided once, because the perception, the prompt's flags and the log line at the end must
    // agree on it.
    bool const tools = entry->wire != providers::WireKind::Ollama &&
                       !request.services.refusals->known_without_tools(entry->id, *model);
    std::optional<core::chat::perception::PerceptionContext> perception;
    if (request.film && tools)
        perception = core::chat::perception::context_for_turn(
            request.film->media, request.ffmpeg, catalog,
            providers::catalog::active_model_supports_vision(entry->id, *model));

    auto& prompt = request.prompt;
    prompt.os_name = "Linux";
    prompt.today = core::local_time(std::chrono::system_clock::now(), "%A, %Y-%m-%d");
    prompt.catalog = catalog;
    prompt.videos = videos_beside(request.film, token);
    if (request.ffmpeg) prompt.hardware_encoders = hardware_encoders(*request.ffmpeg, catalog);
    prompt.speech_model = installed_speech_model(request.choices.speech);
    prompt.tools_offered = tools;
    // Each of these three offers needs the one before it. A film with sound only, with ffmpeg at
    // hand, gets the transcript and the analysis, but no look at pictures.
    prompt.read_transcript_offered = perception.has_value();
    prompt.analyze_offered = perception && perception->ffmpeg;
    prompt.look_at_offered = prompt.analyze_offered && perception->has_video && perception->accepts_images;
    // The prompt is built last, after the fields above are filled in, and must be in the session
    // before the loop starts.
    request.session->set_system_prompt(core::chat::prompt::build_system_prompt(prompt) + request.prompt_tail);

    auto const provider = TRY(provider_of(request, token));
    auto const client = core::net::client::shared_client();
    if (!client) return std::unexpected(SessionError(providers::error_from_client(client.error())));
    // The steps above may have put empty values in place of answers that never came. A stopped
    // turn ends here, before the model is asked on such a basis.
    core::throw_if_cancelled(token);

    // Made before the loop, whose callbacks hold references to it and to the events; both must
    // last until run_tool_loop returns.
    TurnFilm film(request, std::move(perception), token);
    core::chat::tools::ToolLoopRequest loop{
        .session = *request.session,
        .refusals = *request.services.refusals,
        .client = *client,
        .provider = provider,
        .model = *model,
        .text = std::move(request.text),
        .images = std::move(request.images),
        .text_sink =
            [&](std::string_view piece) {
                if (!piece.empty()) events.send(std::string(piece));
            },
        .token = token,
        .video = request.film ? std::optional(request.film->path()) : std::nullopt,
        .perception = film.perception(),
        .look_into = [&](auto const& action) { return film.look_into(action); },
        .on_status = [&](auto const& status) { events.send(status); },
        .on_spans = [&](auto spans) { events.send(std::move(spans)); }};
    // One list with entries is enough: a catalog with filters but no encoders still gives the loop
    // its ffmpeg.
    if (request.ffmpeg && !(catalog->encoders.empty() && catalog->filters.empty()))
        loop.ffmpeg = core::chat::tools::FfmpegToolContext{*request.ffmpeg, catalog};
    auto outcome = TRY(core::chat::tools::run_tool_loop(std::move(loop)));
    if (tools && !outcome.used_tools)
        logger.info("chat: {} refused tools for this model: its ```json blocks are read instead", entry->id);

    bool const blank = core::text::trim(outcome.text).empty();
    // Worked out before the reply is moved out of the outcome below, since action_calls_text reads
    // the outcome. An answer of blank text is shown by its action calls.
    auto shown = blank ? core::chat::tools::action_calls_text(outcome) : outcome.text;
    // A failure that broke off the answer travels beside the text that had arrived, so a caller
    // must look at it even when the outcome holds a value.
    return TurnAnswer{.text = std::move(shown),
                      .reply = std::move(outcome.reply),
                      .cut = outcome.cut,
                      .failure = std::move(outcome.failure)};
}

} // namespace AiSelkwin::session
