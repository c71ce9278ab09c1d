/*
 * Gets translations for batches of numbered lines, asking the model at most three times per batch.
 * Each round sends the lines still pending, then sorts the answer into accepted lines and those
 * that stay pending; what is left after the last round is booked as untranslated. Pending lines
 * belong to one batch, while translations, untranslated numbers and examples live on through the
 * file. A request runs on its own thread and shares only the connection, the progress and the time
 * of the last piece with the translator.
 */
#include "core/jobs/translation/batches.h"

#include "core/base/log.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/i18n.h"
#include "core/runtime.h"

#include <algorithm>
#include <utility>

namespace aiselkwin_core::chat::translation {

using namespace subtitles::translate;
using providers::ProviderError;

namespace {

using Clock = providers::SharedInstant::Clock;

constexpr log::Logger logger{"aiselkwin_core::chat::translation"};
// Tied to retry_delays, which holds one delay fewer: two pauses lie between three attempts. A
// higher number here without more delays would make the at() in translate throw.
constexpr int most_attempts = 3;
constexpr std::size_t most_examples = 3;

// Tells the request to stop however ask is left, be it by a return or by an exception.
struct StopAtEnd {
    CancelFlag flag;
    ~StopAtEnd() { flag.request_stop(); }
};

bool is_passing_network_fault(net::client::ClientError const& error) {
    return std::holds_alternative<net::client::TimedOut>(error) ||
           std::holds_alternative<net::client::Network>(error);
}

} // namespace

std::string BatchTranslator::text_of(Failure const& failure, i18n::Lang language) {
    return match(
        failure, [&](ProviderError const& error) { return providers::text_of(error, language); },
        [](TimedOut const& e) {
            return fmt::format("a batch timed out after {}s {}",
                               std::chrono::floor<std::chrono::seconds>(e.limit).count(),
                               e.silent ? "without a piece" : "in all");
        });
}

// An answer that broke off may come whole the next time. One that never does is a fault of the provider, and
// the user learns of it before more batches are paid for.
bool BatchTranslator::worth_another_try(Failure const& failure, int attempt) {
    // A time-out is no ProviderError and may be tried again. True on the last attempt means that
    // the batch ends with its lines untranslated, not that the job fails: three rate limits in a
    // row do that, while a third unreadable answer fails the job.
    auto const* const error = std::get_if<ProviderError>(&failure);
    if (!error) return true;
    return match(
        *error, [](providers::RateLimited const&) { return true; },
        [](providers::ProviderFailed const&) { return true; },
        [](providers::Network const& e) { return is_passing_network_fault(e.error); },
        [&](providers::Unreadable const&) { return attempt < most_attempts; },
        [](auto const&) { return false; });
}

std::expected<void, std::string> BatchTranslator::translate(std::vector<NumberedLine> lines,
                                                            CancelToken const& token) {
    pending_ = std::move(lines);
    // Failed requests and incomplete answers draw on the same three attempts. After a time-out and
    // an answer that lacks two lines, one attempt is left for those two.
    for (int attempt = 1; attempt <= most_attempts && !pending_.empty(); ++attempt) {
        throw_if_cancelled(token);
        auto const answer = ask(token);
        if (answer) {
            take_in(*answer, attempt);
            // What is missing from an answer is asked for at once; only a failed request is
            // followed by a pause.
            continue;
        }
        logger.warn("translate: {}: attempt {}: {}", connection_->provider.entry->id, attempt,
                    text_of(answer.error()));
        if (!worth_another_try(answer.error(), attempt))
            return std::unexpected(
                i18n::tr_args("Translate.ProviderFailed", {text_of(answer.error(), i18n::language())}));
        // The first failure waits for delay 0 and the second for delay 1, by default 2 and 5
        // seconds. After the third there is nothing left to wait for.
        if (attempt < most_attempts)
            sleep_for(timings_.retry_delays.at(static_cast<std::size_t>(attempt - 1)), token);
    }
    give_up();
    return {};
}

// The request has a thread of its own, so that it can be left behind: a provider may keep a connection alive
// without ever saying a word.
std::expected<std::string, BatchTranslator::Failure> BatchTranslator::ask(CancelToken const& token) const {
    // Built from the pending lines, so a repeated request holds only what is still missing.
    auto const prompt = build_prompt(target_language_, examples_, pending_);
    providers::ProviderRequest request{
        .model = connection_->model,
        .messages = {{.role = providers::ChatRole::System, .text = prompt.instruction, .images = {}},
                     {.role = providers::ChatRole::User, .text = prompt.lines, .images = {}}}};
    // Shared, not local, because the request's thread may go on writing to it after this call has
    // returned.
    auto const last_piece = std::make_shared<providers::SharedInstant>();
    auto const latest_end = Clock::now() + timings_.total_limit;

    // The thread captures shared pointers and its own request, never this: it may outlive the
    // translator.
    auto task = runtime::spawn_cancellable(
        "slk-translate-ask", {},
        [connection = connection_, progress = progress_, request = std::move(request),
         last_piece](CancelToken const& stopped) {
            return providers::complete(connection->client, connection->provider, request, stopped,
                                       *last_piece, *last_piece, progress->thinking);
        });
    if (!task) return std::unexpected(ProviderError(providers::NotSent{"no thread could be started"}));
    StopAtEnd const left_behind{task->cancel};

    for (;;) {
        // Computed anew in each round, as every piece moves it. With the default limits a piece at
        // second 100 allows silence until 220; one at 850 would allow it until 970, so the total
        // limit of 900 comes first.
        auto const silent_until = last_piece->get() + timings_.idle_limit;
        auto reply = task->result.receive_until(std::min(silent_until, latest_end), token);
        if (reply && *reply) {
            auto& text = (*reply)->text;
            // Without any line break rfind gives npos, and npos + 1 wraps to 0: the text becomes
            // empty and all its lines stay pending.
            if ((*reply)->cut_at_length) text.resize(text.rfind('\n') + 1); // its last line is half a line
            return std::move(text);
        }
        if (reply) return std::unexpected(Failure(std::move(*reply).error()));
        // NotSent is not worth another try, so a request thread that ends without a word fails the
        // whole job.
        if (reply.error() == Nothing::Closed)
            return std::unexpected(ProviderError(providers::NotSent{"the request ended without an answer"}));
        // Waking up is not yet a time-out: a piece may have come during the wait, and then the
        // loop goes round with a later deadline. When both limits have passed, the total one is
        // reported.
        if (Clock::now() >= latest_end) return std::unexpected(TimedOut{timings_.total_limit, false});
        if (Clock::now() >= last_piece->get() + timings_.idle_limit)
            return std::unexpected(TimedOut{timings_.idle_limit, true});
    }
}

void BatchTranslator::take_in(std::string_view answer, int attempt) {
    auto answered = apply_translation_answer(answer, pending_);
    // A line that came back empty was most likely told with the one beside it. Both are asked for again: the
    // film would say the same thing twice.
    auto const swallowed = [&](NumberedLine const& line) {
        auto const found = answered.find(line.number);
        return found != answered.end() && text::trim(found->second).empty() && !text::trim(line.text).empty();
    };
    std::vector<NumberedLine> missing;
    for (std::size_t i = 0; i < pending_.size(); ++i) {
        auto const& line = pending_[i];
        bool const holds_another =
            attempt < most_attempts && ((i > 0 && swallowed(pending_[i - 1])) ||
                                        (i + 1 < pending_.size() && swallowed(pending_[i + 1])));
        auto const found = answered.find(line.number);
        if (found != answered.end() && !holds_another && is_acceptable_translation(line.text, found->second))
            accept(line, found->second);
        else
            missing.push_back(line);
    }
    pending_ = std::move(missing);
}

void BatchTranslator::accept(NumberedLine const& line, std::string translation) {
    // Only lines that really changed serve as examples, and just the latest three are kept; the
    // oldest makes room.
    if (!is_unchanged(line.text, translation)) {
        if (examples_.size() == most_examples) examples_.erase(examples_.begin());
        examples_.push_back({line.text, translation});
    }
    translations_[line.number] = std::move(translation);
    progress_->thinking = false;
    ++progress_->done;
}

void BatchTranslator::give_up() {
    if (pending_.empty()) return;
    progress_->thinking = false;
    // Lines given up count as done too, otherwise the progress would never reach its total.
    for (auto const& line : pending_)
        untranslated_.push_back(line.number);
    progress_->done += pending_.size();
    pending_.clear();
}

} // namespace aiselkwin_core::chat::translation
