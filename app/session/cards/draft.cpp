/*
 * Turns an action proposed in the chat into a card, or into a text that says why there is none.
 * draft_card visits the action with Drafts, whose overloads have the paths checked by core::jobs,
 * pick the kind of card and word its title and line. Plain FFmpeg commands and segment edits end
 * in draft_command, which other code can also call with a command of its own; the other kinds end
 * in card(). Drafts holds only references to the paths, film, choices and keys, so it must not
 * outlive the call that made it.
 */
#include "app/session/cards/draft.h"

#include "app/session/card/texts.h"
#include "app/session/cards.h"
#include "core/base/numbers.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/ffmpeg/gate/unseen.h"
#include "core/ffmpeg/probe.h"
#include "core/i18n.h"
#include "core/jobs/checks.h"
#include "core/jobs/fitting.h"
#include "core/settings.h"
#include "core/whisper/transcriber.h"
#include "core/whisper_models.h"

#include <string_view>
#include <utility>
#include <variant>

namespace AiSelkwin::session {

namespace {

namespace chat = core::chat;
namespace fs = std::filesystem;
namespace jobs = core::jobs;
namespace path_parts = core::path_parts;
namespace whisper = core::whisper;
using core::i18n::tr;
using core::i18n::tr_args;

std::optional<fs::path> path_of(Film const& film) {
    return film ? std::optional(film->path()) : std::nullopt;
}

std::string shown(std::string_view key) {
    return std::string(tr(key));
}

std::unexpected<std::string> nothing_was_run(std::string_view reason) {
    return std::unexpected(tr_args("Action.NothingWasRun", {reason}));
}

// A description counts only if something is left after trimming: "  Cut the intro " gives "Cut the
// intro", while a blank or absent one gives the translated text of `key`.
std::string title_or(std::optional<std::string> const& description, std::string_view key) {
    auto const own = description ? core::text::trim(*description) : "";
    return own.empty() ? shown(key) : std::string(own);
}

std::string name_of(fs::path const& path) {
    return path_parts::display(path.filename());
}

std::string described(chat::SubtitleOperation const& operation) {
    using core::numbers::to_text;
    return core::match(
        operation,
        [](chat::ShiftTimes const& shift) {
            return tr_args("Subtitle.Shift", {std::to_string(shift.offset_ms)});
        },
        [](chat::ChangeFps const& rates) {
            return tr_args("Subtitle.ChangeFps", {to_text(rates.source_fps), to_text(rates.target_fps)});
        },
        [](chat::Convert const& convert) { return tr_args("Subtitle.Convert", {convert.target_format}); },
        [](chat::Merge const&) { return shown("Subtitle.Merge"); },
        [](chat::Reencode const&) { return shown("Subtitle.Reencode"); });
}

// Clips of one name may lie in several folders beside the film.
std::string name_beside(fs::path const& file, fs::path const& film) {
    auto const folder = path_parts::folded(film).parent_path();
    // With the film at /v/film.mkv, /v/a/1.mp4 reads a/1.mp4 and /v/b/1.mp4 reads b/1.mp4, so the
    // two can be told apart. A file outside that folder shows its bare name.
    return path_parts::is_inside(file, folder) ? path_parts::display(file.lexically_relative(folder))
                                               : name_of(file);
}

Assembly assembly_of(jobs::CheckedAssemble files, fs::path const& film) {
    Assembly assembly{.files = std::move(files), .inputs = {}};
    // Reads the list inside `assembly`, because `files` has been moved from above. The names keep
    // the order of the files.
    for (auto const& input : assembly.files.inputs)
        assembly.inputs.push_back({.name = name_beside(input, film)});
    return assembly;
}

// What a card says of each kind of action, and what it needs to carry it out. The error is a text for people.
class Drafts {
public:
    using Draft = std::expected<ActionCard, std::string>;
    Drafts(std::vector<fs::path> const& paths, Film const& film, Choices const& choices, Keys const& keys)
        : paths_(paths), film_(film), choices_(choices), keys_(keys) {}

    Draft operator()(chat::FfmpegAction action) const {
        if (paths_.empty()) return nothing_was_run(tr("Action.PathsNotResolved"));
        // Copied before the action is moved away and before any fitting, so this text stays as it
        // was proposed even where the command itself changes.
        auto written = action.arguments;
        jobs::ProposedCommand command{
            .action = std::move(action), .output = paths_.back(), .kept = {}, .length = {}};
        bool const for_many = !command.action.batch.empty(); // each is fitted to its own film
        // Fitting needs the facts of an open film. Without one the command goes on unchanged.
        if (film_ && !for_many) command = jobs::fitting::fitted(std::move(command), film_->media);
        return draft_command(std::move(command), std::move(written), film_);
    }

    // The segments become an ordinary command, which from here on takes the same way as a written
    // one. Its summary stands in for the arguments that nobody wrote.
    Draft operator()(chat::EditSegments const& action) const {
        if (paths_.empty()) return nothing_was_run(tr("Action.PathsNotResolved"));
        auto prepared = jobs::prepare_edit_segments(action, paths_.back(), film_ ? &film_->media : nullptr);
        if (!prepared) return nothing_was_run(prepared.error());
        return draft_command(std::move(prepared->command), std::move(prepared->summary), film_);
    }

    Draft operator()(chat::Assemble const& action) const {
        auto files = jobs::check_media_paths(action, paths_, path_of(film_));
        if (!files) return nothing_was_run(files.error());
        // The summary and the output's name are taken first, since the card below moves the files
        // out of `files`. `proposed` stays empty: this card is described by its assembly and not
        // by a command text.
        auto const summary = card_texts::assemble_summary(*files);
        auto const output = name_of(files->output);
        return card(card_kind::FfmpegCommand{.written = summary,
                                             .proposed = {},
                                             .assembly = assembly_of(*std::move(files), film_->path())},
                    title_or(action.description, "Card.AssembleTitle"), output, summary);
    }

    Draft operator()(chat::Transcribe const& action) const {
        if (!film_) return std::unexpected(shown("Action.NoVideoToTranscribe"));
        auto const language = spoken_language(action.language);
        auto const* const chosen = whisper::find_model(choices_.speech.name);
        // A chosen name that find_model does not know gives null, and "base" takes its place.
        auto const* const model = chosen ? chosen : whisper::find_model("base");
        // The model is entered as Missing without a check here of whether it is there, so this
        // state must not be read as a finding.
        return card(card_kind::Transcription{.language = language, .model = whisper::Missing{model, {}}},
                    shown("Transcribe.Title"), name_of(film_->path()),
                    shown("Transcribe.Whisper") + " · " + language.value_or("auto"));
    }

    Draft operator()(chat::SubtitleEdit const& action) const {
        if (paths_.empty()) return nothing_was_run(tr("Action.PathsNotResolved"));
        auto request = jobs::subtitle_edit_request(action, paths_);
        if (!request) return nothing_was_run(request.error());
        // Both names are copied out before the request is moved into the card. Two inputs read
        // "a.srt + b.srt", followed by the operation, while the card's file name stays that of the
        // first.
        auto const input = name_of(request->input);
        auto const files = request->second_input ? input + " + " + name_of(*request->second_input) : input;
        return card(card_kind::SubtitleEdit{*std::move(request)},
                    title_or(action.description, "Subtitle.Title"), input,
                    files + " · " + described(action.operation));
    }

    Draft operator()(chat::TranslateSubtitles const& action) const {
        auto request = jobs::check_translation(action, paths_, path_of(film_));
        if (!request) return nothing_was_run(request.error());
        auto const input = name_of(request->input);
        // A missing provider or model does not stop the draft: the error of translator() travels
        // inside the card. Only a request that fails its check gives no card.
        return card(card_kind::Translation{.request = *std::move(request), .provider = translator()},
                    shown("Translate.Title"), input, input + " → " + action.target_language);
    }

    // Overload resolution prefers the exact overloads above, so this takes each kind of action
    // that has none. A kind newly added to the variant compiles without a word and is refused here
    // until it gets its own overload.
    template <class ActsAtOnce> Draft operator()(ActsAtOnce const&) const {
        return std::unexpected(shown("Action.NotExecutable"));
    }

private:
    [[nodiscard]] ActionCard card(CardKind kind, std::string title, std::string file,
                                  std::string_view line) const {
        return {.id = {},
                .under = {},
                .kind = std::move(kind),
                .title = std::move(title),
                .file_name = std::move(file),
                .command_line = core::ffmpeg::gate::without_unseen(line), // it can be copied
                .film = film_};
    }

    // A word that is no code stays as it is: the card refuses it.
    [[nodiscard]] std::optional<std::string> spoken_language(std::string_view asked) const {
        using namespace core::settings;
        // An automatic language gives way to the one in the choices, and with none there the
        // result is empty, which the card's line shows as "auto". The replacement then passes the
        // same test as a language that was asked for.
        if (std::holds_alternative<AutomaticLanguage>(normalise_language_code(asked))) {
            if (!choices_.spoken_language) return std::nullopt;
            asked = *choices_.spoken_language;
        }
        // A film's "eng" is none of the codes that speech models know: they find out by themselves.
        return core::match(
            normalise_language_code(asked), [](AutomaticLanguage) { return std::optional<std::string>(); },
            [](LanguageCode const& code) {
                return whisper::check_language(code.text) ? std::optional(code.text) : std::nullopt;
            },
            [&](InvalidLanguage) { return std::optional<std::string>(asked); });
    }

    [[nodiscard]] std::expected<chat::translation::TranslationProvider, std::string> translator() const {
        auto const& chosen = choices_.provider;
        if (!chosen) return std::unexpected(shown("Chat.NoProvider"));
        // A model name of blanks counts as none. This test also rules out an empty optional, which
        // the dereference of the model below relies on.
        if (core::text::trim(chosen->model.value_or("")).empty())
            return std::unexpected(tr_args("Chat.NoModel", {chosen->entry->name}));
        return chat::translation::TranslationProvider{.entry = chosen->entry,
                                                      .model = *chosen->model,
                                                      .local_server = chosen->local_server,
                                                      .server_address = chosen->address,
                                                      .keys = keys_};
    }

    std::vector<fs::path> const& paths_;
    Film const& film_;
    Choices const& choices_;
    Keys const& keys_;
};

} // namespace

// For commands that are already made, whether or not a chat action led to them. Title, name and
// line are all read from `command` before it is moved into the card, so they have to stay above
// the return.
ActionCard draft_command(jobs::ProposedCommand command, std::string written, Film const& film) {
    auto title = title_or(command.action.description, "Card.Title");
    // The name comes from the resolved output path; the output as the action words it serves only
    // when that path yields no file name.
    auto name = path_parts::display(path_parts::file_name(command.output).value_or(command.action.output));
    auto line = card_texts::proposed_command_text(command, path_of(film));
    return {.id = {},
            .under = {},
            .kind = card_kind::FfmpegCommand{.written = std::move(written), .proposed = std::move(command)},
            .title = std::move(title),
            .file_name = std::move(name),
            .command_line = std::move(line),
            .film = film};
}

std::expected<ActionCard, std::string> draft_card(chat::parser::AcceptedAction accepted, Film const& film,
                                                  Choices const& choices, Keys const& keys) {
    // Only the action is moved out of `accepted`. Its paths stay whole, and Drafts refers to them
    // for as long as the visit lasts.
    return std::visit(Drafts(accepted.paths, film, choices, keys), std::move(accepted.action));
}

} // namespace AiSelkwin::session
