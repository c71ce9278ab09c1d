/*
 * Runs one subtitle translation as a background job that can be cancelled. The job's thread reads
 * the input, numbers its translatable lines, gathers key, address and HTTP client, sends the lines
 * batch by batch through a single BatchTranslator, and writes the output only after the last
 * batch. Each step hands back either its value or a text for the card, and TRY passes the first
 * such text straight up, so a failure before the write creates no output. The thread and the
 * caller share a TranslationProgress, and the result travels through a channel.
 */
#include "core/jobs/translation.h"

#include "core/base/log.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/i18n.h"
#include "core/jobs/translation/batches.h"
#include "core/jobs/translation/output.h"
#include "core/jobs/translation/texts.h"
#include "core/providers/base_address.h"
#include "core/runtime.h"
#include "core/subtitles/ops.h"

#include <algorithm>

namespace aiselkwin_core::chat::translation {

using namespace subtitles::translate;
using jobs::WorkResult;

namespace {

constexpr log::Logger logger{"aiselkwin_core::chat::translation"};
constexpr std::string_view kind = "translate_subtitles";

using Failure = std::string; // what the card shows

std::unexpected<Failure> failure(std::string_view key) {
    return std::unexpected(Failure(i18n::tr(key)));
}

WorkResult failed(std::string text) {
    return {.outcome = WorkResult::Outcome::Failed, .text = std::move(text), .kind = kind};
}

// The language code is checked before the file is loaded, so a bad code is reported even when the
// input could not be read either.
std::expected<subtitles::ParsedSubtitles, Failure> read_input(TranslationRequest const& request) {
    if (!is_language_code(text::trim(request.target_language)))
        return failure("Action.InvalidTargetLanguage");
    auto read = subtitles::ops::load(request.input);
    if (!read) return std::unexpected(error_text(read.error()));
    return *std::move(read);
}

std::expected<std::vector<NumberedLine>, Failure>
lines_to_translate(subtitles::SubtitleDocument const& document) {
    // Numbers start at 1 and count translatable cues, not all cues: when the second of three cues
    // is left out, the other two become 1 and 2. Later steps rely on line n standing at index n -
    // 1.
    std::vector<NumberedLine> lines;
    for (auto& cue : translatable_cues(document.cues))
        lines.push_back({lines.size() + 1, std::move(cue.text)});
    if (!lines.empty()) return lines;
    // Two ways to end up with no line, and each has its own text: no cue at all, or cues of which
    // none is to be translated.
    if (document.cues.empty()) {
        logger.warn("translate: the file holds no subtitle line");
        return failure("Translate.NoCues");
    }
    logger.warn("translate: the file holds only {} ASS comment(s)", document.cues.size());
    return failure("Translate.OnlyComments");
}

// One that is missing is told of by the first request, if the provider needs it.
std::expected<std::optional<SecretText>, Failure> read_key(TranslationProvider const& provider,
                                                           CancelToken const& token) {
    // An empty key is a valid answer here, not an error. The store is not even asked when the
    // provider takes no key or the caller handed none in.
    if (provider.entry->key == providers::KeyNeed::NotNeeded || !provider.keys) return std::nullopt;
    auto key = provider.keys->get_key(provider.entry->id, secrets::Prompt::Allowed, token);
    if (key) return *std::move(key);
    logger.warn("translate: {}: the key could not be read: {}", provider.entry->id,
                secrets::text_of(key.error()));
    // Who needs no key is not held up by a desktop without a keyring.
    if (provider.entry->key != providers::KeyNeed::Required) return std::nullopt;
    return failure("Settings.KeyUnavailable");
}

std::expected<Connection, Failure> connect(TranslationProvider const& provider, CancelToken const& token) {
    auto const& entry = *provider.entry;
    auto key = TRY(read_key(provider, token));
    // An address that the caller set wins. The catalogue is asked only without one, and it is
    // given the local server's address from the settings to work with.
    auto address = provider.server_address;
    if (!address) {
        auto const known = providers::catalog::base_url_for(entry, provider.local_server);
        if (!known) {
            logger.warn("translate: {}: no server address: {}", entry.id, providers::text_of(known.error()));
            return failure("Translate.NoServerAddress");
        }
        address = *known;
    }
    auto const client = net::client::shared_client();
    if (!client) {
        logger.warn("translate: {}: no HTTP client: {}", entry.id, net::client::text_of(client.error()));
        return failure("Translate.NoHttpClient");
    }
    // The entry is pointed to, not copied. It must outlive each request that shares this
    // Connection, including one that was left behind and is still ending.
    return Connection{
        .client = *client,
        .provider = {.base_url = *std::move(address), .api_key = std::move(key), .entry = &entry},
        .model = provider.model};
}

// A few lines may stay in their old language; a file that is mostly so is no translation.
bool too_many(std::size_t untranslated, std::size_t lines) {
    // With 40 lines the limit is max(5, 4) = 5, so 5 may stay untranslated and 6 are too many;
    // with 200 lines it is 20. The second test serves short files: 3 of 3 is not above 5, yet
    // nothing was translated.
    return untranslated > std::max<std::size_t>(5, lines / 10) || untranslated == lines;
}

std::vector<std::size_t> unchanged_numbers(Translations const& translations,
                                           std::vector<NumberedLine> const& lines) {
    std::vector<std::size_t> unchanged;
    // Expects the lines of the whole file, not of one batch, since a line's number is used as its
    // position plus one.
    for (auto const& [number, translation] : translations)
        if (is_unchanged(lines[number - 1].text, translation)) unchanged.push_back(number);
    return unchanged;
}

std::expected<WorkResult, Failure> translate_subtitles(TranslationRequest const& request,
                                                       TranslationProvider const& provider,
                                                       TranslationTimings const& timings,
                                                       std::shared_ptr<TranslationProgress> const& progress,
                                                       CancelToken const& token) {
    auto read = TRY(read_input(request));
    auto& document = read.document;
    // Cancellation travels as a Cancelled exception past all the expected values and is caught in
    // start_job. Loading takes no token, so a stop during it is noticed here.
    throw_if_cancelled(token);
    auto const lines = TRY(lines_to_translate(document));
    progress->total = lines.size();
    auto connection = TRY(connect(provider, token));
    // One translator serves all batches: its examples carry over from one batch to the next, and
    // its translations and untranslated numbers add up for the whole file.
    BatchTranslator translator(std::move(connection), request.target_language, timings, progress);

    // The cues have not been translated yet, so this second list matches lines index for index.
    // Each pair is half open: {0, 40} takes the lines numbered 1 to 40.
    auto const batches = plan_batches(translatable_cues(document.cues));
    logger.info("translate: {}: {} cues in {} batch(es)", provider.entry->id, lines.size(), batches.size());
    for (auto const [first, end] : batches) {
        // The batch gets a copy, because lines is needed again for the unchanged check. An error
        // here ends the job, and what earlier batches brought is dropped.
        TRY(translator.translate({lines.begin() + static_cast<std::ptrdiff_t>(first),
                                  lines.begin() + static_cast<std::ptrdiff_t>(end)},
                                 token));
        throw_if_cancelled(token);
    }

    auto const& untranslated = translator.untranslated();
    // Judged before anything is applied or written, so a translation with too many gaps leaves no
    // file.
    if (too_many(untranslated.size(), lines.size())) {
        logger.warn("translate: {}: {} of {} cues left untranslated", provider.entry->id, untranslated.size(),
                    lines.size());
        return std::unexpected(
            i18n::tr_args("Translate.TooManyUntranslated",
                          {std::to_string(untranslated.size()), std::to_string(lines.size())}));
    }
    auto const unchanged = unchanged_numbers(translator.translations(), lines);
    apply_translations(document, translator.translations());
    // The name is looked for only now, so that names taken while the batches ran are seen.
    auto const output = choose_output(request, document.format);
    // The last point at which a stop prevents the file. The write takes no token, and once it
    // succeeds the job reports Done.
    throw_if_cancelled(token);
    if (auto const written = subtitles::ops::write_document(document, request.input, output); !written)
        return std::unexpected(error_text(written.error()));

    logger.info("translate: {}: created {} cues, {} left untranslated, {} returned unchanged",
                provider.entry->id, lines.size(), untranslated.size(), unchanged.size());
    // A finished job speaks through detail and leaves text empty; a failed one does the reverse.
    return WorkResult{.outcome = WorkResult::Outcome::Done,
                      .text = {},
                      .detail = outcome_text({lines.size(), untranslated, unchanged, read.skipped}),
                      .kind = kind,
                      .output = output};
}

} // namespace

// The thread owns its request, provider and timings and shares only the progress, so the caller
// may drop its own. The provider's entry is the exception: it is a bare pointer and must stay
// valid.
TranslationStart start_job(TranslationRequest request, TranslationProvider provider,
                           TranslationTimings const& timings, Wake wake) {
    auto const progress = std::make_shared<TranslationProgress>();
    auto task = runtime::spawn_cancellable(
        "slk-translate", wake,
        [request = std::move(request), provider = std::move(provider), timings,
         progress](CancelToken const& token) {
            // Cancelled becomes an ordinary result here, so a job stopped midway still sends its
            // one answer.
            try {
                auto result = translate_subtitles(request, provider, timings, progress, token);
                return result ? *std::move(result) : failed(std::move(result).error());
            } catch (Cancelled const&) {
                return cancelled_outcome();
            }
        });
    if (task) return {.results = std::move(task->result), .cancel = task->cancel, .progress = progress};

    logger.error("translate: the thread did not start: {}", task.error().detail);
    // Without a thread, a fresh channel carries the failure, so the caller reads it just as it
    // would read a job's result. The wake was only passed by copy above and can still be moved
    // from here.
    auto [sender, results] = channel<WorkResult>(std::move(wake));
    sender.send(failed(i18n::tr_args("Translate.NotStarted", {task.error().detail})));
    return {.results = std::move(results), .cancel = {}, .progress = progress};
}

// A stopped job counts as Failed; only its text sets it apart.
WorkResult cancelled_outcome() {
    return failed(std::string(i18n::tr("Translate.Cancelled")));
}

} // namespace aiselkwin_core::chat::translation
