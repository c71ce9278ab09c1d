/*
 * Runs a proposed command through the rules and hands it back in the form that is to run. fitted()
 * takes the text apart, lets the rules change the one Command they share, and writes it back; a
 * text that cannot be read comes back unchanged. begun_in_time() follows it, looks into the film
 * where the command begins, and fits once more if a picture stands there. A proposal with a reel
 * has its arguments made anew from its passages instead.
 */
#include "core/jobs/fitting.h"

#include "core/ffmpeg/picture_filters.h"
#include "core/ffmpeg/seeking.h"
#include "core/jobs/fitting/rules.h"

namespace aiselkwin_core::jobs::fitting {

namespace {

// In this order: where the film is sought settles which times the filters see, and what they are given.
void apply_rules(Command& command, Film const& film) {
    show_texts_as_written(command, film);
    take_part_from_picture(command);
    name_inputs(command, film);
    begin_at_once(command, film);
    settle_part(command, film);
    // Searches the graphs for the text "[0:", so it follows name_inputs. clean_picture and
    // clean_sound go through the turns it adds, so they come later.
    open_for_each_turn(command, film);
    hide_lead_in(command, film);
    leave_cover_out(command, film);
    expect_no_sound(command, film);
    leave_picture_out(command, film);
    take_added_song(command, film);
    show_film_itself(command, film);
    make_playable(command, film);
    keep_sides_even(command, film);
    write_ratios(command, film);
    burn_in_once(command, film);
    convert_subtitles(command, film);
    leave_early_subtitles_out(command, film);
    leave_data_out(command, film);
    end_as_asked(command, film);
    end_for_certain(command, film);
    clean_picture(command, film);
    square_added_films(command, film);
    // Reads `standing`, which clean_picture may have set.
    clean_sound(command, film);
    clean_added_sound(command, film);
    keep_form_of_sound(command, film);
    keep_rate(command, film);
    lower_rate_of_sound(command, film);
    mix_to_the_end(command, film);
}

// For one moment of it.
Film with_standing_picture(Film film) {
    constexpr double usual = 25;
    film.uneven_rate = film.frame_rate.value_or(usual);
    // The rate only changes its place: 24 becomes an uneven rate of 24, and an unknown one becomes
    // 25.
    film.frame_rate.reset();
    return film;
}

// Passages that the program itself has joined.
ProposedCommand joined_in_time(ProposedCommand proposed, Film const& film,
                               std::filesystem::path const& ffmpeg, CancelToken const& cancel) {
    namespace assemble = ffmpeg::assemble;
    // One lead for each kept passage, in the same order, as reel_of gets both lists.
    std::vector<Duration> leads;
    bool stands = false;
    for (auto const& passage : proposed.kept) {
        auto const sight = ffmpeg::look_at(ffmpeg, film, passage.start, cancel);
        leads.push_back(sight.lead);
        stands |= sight.stands;
    }
    if (!stands) return proposed;
    auto const seen = ffmpeg::has_standing_pictures(film) ? film : with_standing_picture(film);
    auto reel = assemble::reel_of(proposed.kept, seen, leads);
    auto arguments = assemble::segments_command(proposed.kept, reel, seen, proposed.output);
    // Arguments and reel are replaced together or not at all.
    if (!arguments) return proposed;
    proposed.action.arguments = *std::move(arguments);
    proposed.reel = std::move(reel);
    return proposed;
}

} // namespace

ProposedCommand fitted(ProposedCommand proposed, Film const& film, std::filesystem::path const& written_for) {
    auto command = take_apart(proposed, written_for);
    if (!command) return proposed;
    apply_rules(*command, film);
    write(*command, film.path, proposed);
    return proposed;
}

ProposedCommand begun_in_time(ProposedCommand proposed, Film const& film, std::filesystem::path const& ffmpeg,
                              CancelToken const& cancel) {
    if (proposed.reel) return joined_in_time(std::move(proposed), film, ffmpeg, cancel);
    // A batch gives no command here, so the start stays zero and the proposal goes back as it
    // came.
    auto const command =
        proposed.action.batch.empty() ? take_apart(proposed, film.path) : std::optional<Command>();
    auto const start = command ? command->stretch().start : Duration();
    if (start.is_zero() || !film.video_codec || command->copies_picture()) return proposed;
    auto const sight = ffmpeg::look_at(ffmpeg, film, start, cancel);
    if (sight.stands && !proposed.standing)
        proposed = fitted(std::move(proposed), with_standing_picture(film));
    // Where clean_picture has put a zero, the lead found in the film takes its place.
    if (proposed.standing) proposed.standing = sight.lead;
    return proposed;
}

} // namespace aiselkwin_core::jobs::fitting
