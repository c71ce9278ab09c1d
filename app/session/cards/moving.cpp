// The user renames or moves the film that is open. Its cards go with it: they name it by its new name, and what
// has not been run yet is checked again. What waits for its turn finds every file that was moved meanwhile, and so
// do results and their undo.

#include "app/session/card/texts.h"
#include "app/session/cards.h"
#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/ffmpeg/gate/filter_checks.h"
#include "core/ffmpeg/reading.h"
#include "core/ffmpeg/run/arguments.h"

#include <algorithm>
#include <functional>
#include <string>
#include <string_view>
#include <utility>

namespace AiSelkwin::session {

namespace {

namespace fs = std::filesystem;
namespace path_parts = core::path_parts;

constexpr core::log::Logger logger{"AiSelkwin::ui::action_card"};

// What waits for the user names the film by its old name: in a command's text, in an assembly's list, beside its output.
class RenamedFilm {
public:
    RenamedFilm(FilmMove const& move, fs::path const& film)
        : move_(move), old_(move.film->path()), film_(film) {}

    // One that exists.
    void update_file(fs::path& file) const { file = path_parts::after_move(file, move_.from, move_.to); }
    // One that is to be written beside the film.
    void update_output(fs::path& file) const {
        if (path_parts::same(file.parent_path(), old_.parent_path()))
            file = film_.parent_path() / file.filename();
    }
    // As a command names a file.
    void update_name(std::string& written) const {
        if (written == old_.filename() || path_parts::same(written, old_)) written = film_.filename();
    }
    void update_arguments(std::string& arguments) const {
        auto split = core::ffmpeg::run::split_arguments(arguments);
        if (!split) return;
        for (std::size_t at = 1; at < split->size(); ++at) {
            auto& value = (*split)[at];
            core::ffmpeg::gate::WrittenOption const option{(*split)[at - 1], value};
            if (option.name == "-i")
                update_name(value);
            else if (core::ffmpeg::reading::holds_graph(option)) // which may burn the film's own subtitles in
                value = core::ffmpeg::gate::with_files_renamed(
                    value, [this](std::string& name) { update_name(name); });
        }
        if (auto joined = core::ffmpeg::run::join_arguments(*split); joined) arguments = *std::move(joined);
    }
    void update_command(core::jobs::ProposedCommand& command) const {
        update_arguments(command.action.arguments);
        if (command.action.input) update_name(*command.action.input);
        for (auto& file : command.action.batch)
            update_name(file);
        update_output(command.output);
    }
    void update_assembly(Assembly& assembly) const {
        for (auto& file : assembly.files.inputs)
            update_file(file);
        for (auto& name : assembly.files.action.inputs)
            update_name(name);
        for (auto& input : assembly.inputs)
            update_name(input.name);
        update_output(assembly.files.output);
    }

private:
    FilmMove const& move_;
    fs::path old_;
    fs::path const& film_;
};

// What the user has approved holds whole paths.
using UpdatePath = std::function<void(fs::path&)>;

void update_paths_of_command(core::ffmpeg::gate::PreparedCommand& command, UpdatePath const& update) {
    update(command.input);
    update(command.output);
    for (auto& extra : command.extra_inputs)
        if (auto* const input = std::get_if<core::ffmpeg::gate::InputFile>(&extra.source))
            update(input->path);
}

void update_paths_of_work(CardKind& kind, UpdatePath const& update) {
    auto const update_request = [&](auto& request) {
        update(request.input);
        if (request.output) update(*request.output);
    };
    core::match(
        kind,
        [&](card_kind::FfmpegCommand& command) {
            if (command.checked) update_paths_of_command(command.checked->command, update);
        },
        [](card_kind::Transcription&) {}, // of its card's film
        [&](card_kind::SubtitleEdit& edit) {
            update_request(edit.request);
            if (edit.request.second_input) update(*edit.request.second_input);
        },
        [&](card_kind::Translation& translation) { update_request(translation.request); });
}

// Nothing of it has been run.
bool waits(ActionCard const& card) {
    auto const* const batch = card.in<card_phase::Batch>();
    if (!batch) return card.in<card_phase::Checking>() || card.in<card_phase::Ready>();
    return std::ranges::all_of(batch->lines, [](auto const& line) {
        using namespace batch_line;
        return std::holds_alternative<Ready>(line) || std::holds_alternative<WouldReplace>(line) ||
               std::holds_alternative<NotRun>(line);
    });
}

} // namespace

void Cards::follow_move(fs::path const& from, fs::path const& to) {
    UpdatePath const update = [&](fs::path& path) { path = path_parts::after_move(path, from, to); };
    undo_.follow_move(from, to);
    queue_.follow_files(update);
    for (auto& card : cards_) {
        if (card.in<card_phase::Working>()) update_paths_of_work(card.kind, update);
        if (auto* const done = std::get_if<card_phase::Done>(&card.phase)) {
            update(done->output);
            if (done->first_of_series) update(*done->first_of_series);
        }
        if (auto* const batch = std::get_if<card_phase::Batch>(&card.phase))
            for (auto& line : batch->plan)
                if (auto* const runnable = std::get_if<core::jobs::batch::Runnable>(&line.state))
                    update_paths_of_command(runnable->command, update);
    }
}

void Cards::film_moved(fs::path from, fs::path to) {
    if (film_)
        film_move_ = FilmMove{film_, std::move(from), std::move(to)};
    else if (film_move_)
        film_move_->to = std::move(to); // again, before it was opened from there
}

bool Cards::is_moving(Film const& film) const {
    return film_move_ && core::player::same_film(film.get(), film_move_->film.get());
}

void Cards::follow_moved_film() {
    if (!film_move_ || !film_ || !path_parts::is_inside(film_->path(), film_move_->to)) return;
    auto const move = std::exchange(film_move_, std::nullopt).value();
    auto const path = film_->path();
    RenamedFilm const film(move, path);
    for (auto& card : cards_) {
        if (!core::player::same_film(card.film.get(), move.film.get())) continue;
        card.film = film_;
        if (!waits(card)) {
            // The lines of a batch that still wait for their turn are made from it, and it says where a result is.
            auto* const command = std::get_if<card_kind::FfmpegCommand>(&card.kind);
            if (command && command->proposed) film.update_command(*command->proposed);
            continue;
        }
        logger.info("chat: a card's film has moved, it is checked again");
        core::match(
            card.kind,
            [&](card_kind::FfmpegCommand& command) {
                command.checked.reset();
                if (command.assembly) {
                    film.update_assembly(*command.assembly);
                    command.proposed.reset();
                    card.command_line = command.written =
                        card_texts::assemble_summary(command.assembly->files);
                    return;
                }
                film.update_arguments(command.written);
                film.update_command(*command.proposed);
                card.command_line = card_texts::proposed_command_text(*command.proposed, path);
            },
            [](card_kind::Transcription&) {},
            [&](card_kind::SubtitleEdit& edit) {
                film.update_file(edit.request.input);
                if (edit.request.second_input) film.update_file(*edit.request.second_input);
                if (edit.request.output) film.update_output(*edit.request.output);
            },
            [&](card_kind::Translation& translation) {
                film.update_file(translation.request.input);
                if (translation.request.output) film.update_output(*translation.request.output);
            });
        start_check(card);
    }
}

} // namespace AiSelkwin::session
