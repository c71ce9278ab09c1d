// The user renames or moves the film that is open. Its cards go with it: they name it by its new name, and what
// has not been run yet is checked again. What waits for its turn finds every file that was moved meanwhile.

#include "app/session/card/texts.h"
#include "app/session/cards.h"
#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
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

// Where a file is once `from`, which is it or a folder around it, has become `to`.
fs::path after_move(fs::path const& file, fs::path const& from, fs::path const& to) {
    if (!path_parts::is_inside(file, from)) return file;
    return path_parts::folded(to / path_parts::folded(file).lexically_relative(path_parts::folded(from)));
}

// Where things are now.
class Move {
public:
    Move(FilmMove const& move, fs::path const& film) : move_(move), old_(move.film->path()), film_(film) {}

    // A file that exists.
    void follow(fs::path& file) const { file = after_move(file, move_.from, move_.to); }
    // One that is to be written beside the film.
    void follow_output(fs::path& file) const {
        if (path_parts::same(file.parent_path(), old_.parent_path()))
            file = film_.parent_path() / file.filename();
    }
    // As a command names it.
    void follow_name(std::string& written) const {
        if (written == old_.filename() || path_parts::same(written, old_)) written = film_.filename();
    }
    void follow_names(std::string& arguments) const {
        auto split = core::ffmpeg::run::split_arguments(arguments);
        if (!split) return;
        for (std::size_t at = 1; at < split->size(); ++at)
            if ((*split)[at - 1] == "-i") follow_name((*split)[at]);
        if (auto joined = core::ffmpeg::run::join_arguments(*split); joined) arguments = *std::move(joined);
    }

private:
    FilmMove const& move_;
    fs::path old_;
    fs::path const& film_;
};

void follow(core::jobs::ProposedCommand& command, Move const& move) {
    move.follow_names(command.action.arguments);
    if (command.action.input) move.follow_name(*command.action.input);
    for (auto& file : command.action.batch)
        move.follow_name(file);
    move.follow_output(command.output);
}

void follow(Assembly& assembly, Move const& move) {
    for (auto& file : assembly.files.inputs)
        move.follow(file);
    for (auto& name : assembly.files.action.inputs)
        move.follow_name(name);
    for (auto& input : assembly.inputs)
        move.follow_name(input.name);
    move.follow_output(assembly.files.output);
}

// The files of what the user has approved.
using Follow = std::function<void(fs::path&)>;

void follow(core::ffmpeg::gate::PreparedCommand& command, Follow const& file) {
    file(command.input);
    file(command.output);
    for (auto& extra : command.extra_inputs)
        if (auto* const input = std::get_if<core::ffmpeg::gate::InputFile>(&extra.source)) file(input->path);
}

void follow(CardKind& kind, Follow const& file) {
    auto const follow_request = [&](auto& request) {
        file(request.input);
        if (request.output) file(*request.output);
    };
    core::match(
        kind,
        [&](card_kind::FfmpegCommand& command) {
            if (command.checked) follow(command.checked->command, file);
        },
        [](card_kind::Transcription&) {}, // of its card's film
        [&](card_kind::SubtitleEdit& edit) {
            follow_request(edit.request);
            if (edit.request.second_input) file(*edit.request.second_input);
        },
        [&](card_kind::Translation& translation) { follow_request(translation.request); });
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
    Follow const file = [&](fs::path& path) { path = after_move(path, from, to); };
    queue_.follow_files(file);
    for (auto& card : cards_) {
        if (card.in<card_phase::Working>()) follow(card.kind, file);
        if (auto* const batch = std::get_if<card_phase::Batch>(&card.phase))
            for (auto& line : batch->plan)
                if (auto* const runnable = std::get_if<core::jobs::batch::Runnable>(&line.state))
                    follow(runnable->command, file);
    }
}

void Cards::film_moved(fs::path from, fs::path to) {
    if (film_)
        moved_ = FilmMove{film_, std::move(from), std::move(to)};
    else if (moved_)
        moved_->to = std::move(to); // again, before it was opened from there
}

bool Cards::is_moving(Film const& film) const {
    return moved_ && core::player::same_film(film.get(), moved_->film.get());
}

void Cards::follow_moved_film() {
    if (!moved_ || !film_ || !path_parts::is_inside(film_->path(), moved_->to)) return;
    auto const move = std::exchange(moved_, std::nullopt).value();
    auto const path = film_->path();
    Move const moved(move, path);
    for (auto& card : cards_) {
        if (!core::player::same_film(card.film.get(), move.film.get())) continue;
        card.film = film_;
        if (!waits(card)) continue;
        logger.info("chat: a card's film has moved, it is checked again");
        core::match(
            card.kind,
            [&](card_kind::FfmpegCommand& command) {
                command.checked.reset();
                if (command.assembly) {
                    follow(*command.assembly, moved);
                    command.proposed.reset();
                    card.command_line = command.written =
                        card_texts::assemble_summary(command.assembly->files);
                    return;
                }
                moved.follow_names(command.written);
                follow(*command.proposed, moved);
                card.command_line = card_texts::proposed_command_text(*command.proposed, path);
            },
            [](card_kind::Transcription&) {},
            [&](card_kind::SubtitleEdit& edit) {
                moved.follow(edit.request.input);
                if (edit.request.second_input) moved.follow(*edit.request.second_input);
                if (edit.request.output) moved.follow_output(*edit.request.output);
            },
            [&](card_kind::Translation& translation) {
                moved.follow(translation.request.input);
                if (translation.request.output) moved.follow_output(*translation.request.output);
            });
        start_check(card);
    }
}

} // namespace AiSelkwin::session
