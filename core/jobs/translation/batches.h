#pragma once

// Asks the model for the lines of a subtitle file, batch by batch, until each has an acceptable translation
// or has been asked for three times.

#include "core/base/cancel.h"
#include "core/i18n.h"
#include "core/jobs/translation.h"
#include "core/net/client.h"
#include "core/providers/calls.h"
#include "core/subtitles/translate.h"
#include "core/subtitles/translate/answer.h"

#include <expected>
#include <memory>
#include <string>
#include <vector>

namespace aiselkwin_core::chat::translation {

struct Connection {
    net::client::HttpClient client;
    providers::ActiveProvider provider;
    std::string model;
};

class BatchTranslator {
public:
    BatchTranslator(Connection connection, std::string target_language, TranslationTimings const& timings,
                    std::shared_ptr<TranslationProgress> progress)
        : connection_(std::make_shared<Connection const>(std::move(connection))),
          target_language_(std::move(target_language)), timings_(timings), progress_(std::move(progress)) {}

    // Fails only when asking again would not help, with a text for the card. Throws Cancelled.
    [[nodiscard]] std::expected<void, std::string>
    translate(std::vector<subtitles::translate::NumberedLine> lines, CancelToken const& token);

    [[nodiscard]] subtitles::translate::Translations const& translations() const { return translations_; }
    [[nodiscard]] std::vector<std::size_t> const& untranslated() const { return untranslated_; }

private:
    struct TimedOut {
        std::chrono::milliseconds limit;
        bool silent; // else it took too long in all
    };
    using Failure = std::variant<providers::ProviderError, TimedOut>;
    static std::string text_of(Failure const& failure, i18n::Lang language = i18n::Lang::En);
    static bool worth_another_try(Failure const& failure, int attempt);

    [[nodiscard]] std::expected<std::string, Failure> ask(CancelToken const& token) const;
    void take_in(std::string_view answer, int attempt);
    void accept(subtitles::translate::NumberedLine const& line, std::string translation);
    void give_up();

    std::shared_ptr<Connection const> connection_; // with a request that was abandoned and still ends
    std::string target_language_;
    TranslationTimings timings_;
    std::shared_ptr<TranslationProgress> progress_;

    std::vector<subtitles::translate::NumberedLine> pending_; // of the batch
    std::vector<subtitles::translate::TranslationExample> examples_;
    subtitles::translate::Translations translations_;
    std::vector<std::size_t> untranslated_;
};

} // namespace aiselkwin_core::chat::translation
