#pragma once

// What is changed in a model's command, and why. Each rule leaves alone what it isn't about.

#include "core/ffmpeg/probe.h"
#include "core/jobs/fitting/command.h"

namespace aiselkwin_core::jobs::fitting {

using Film = ffmpeg::probe::MediaInfo;

// "text='L'été, 5:30, 50%'" would lose signs, or take what follows for text. In texts.cpp.
void show_texts_as_written(Command& command, Film const& film);

// Which part of the film is meant, and where ffmpeg reads it, in part.cpp.

// "-ss 2 -t 7 -i logo.png": a picture has no parts. The times are meant for the film, whose own "-i" was left out.
void take_part_from_picture(Command& command);

// What "trim=start=2:end=6" leaves still begins at two seconds, and the result would show one picture until then. "loop"
// behind an "fps" gives times that are many times too late.
void begin_at_once(Command& command, Film const& film);

// Has ffmpeg seek where the filters' times are those that were meant, and cuts the part out before filters that must
// not see more: "-ss 60 -t 3 -vf reverse" would play three other seconds. A copied picture begins at a key frame: where
// the output seeks, that is the next one, which a short cut never reaches; where the film is sought, the one before.
void settle_part(Command& command, Film const& film);

// How the film enters the command's filters, in entrance.cpp.

// "amix" and "overlay" may leave unsaid what they take, and the rules below couldn't put anything before them.
void name_inputs(Command& command, Film const& film);

// Interlaced pictures lose their comb lines, which would stay for good. A picture that stands where a part begins is
// there, and ends with the part. Pixels become square, and sides even, as H.264 wants them.
void clean_picture(Command& command, Film const& film);

// What is joined with a film whose pixels were made square, or lies over it, was often taken with the same camera.
void square_added_films(Command& command, Film const& film);

// Some filters count samples and never look at the time: what follows a moment without sound, as browsers record it,
// or begins after the picture, would be heard too early.
void clean_sound(Command& command, Film const& film);

// The same for a song that is to begin later, by "-itsoffset 3".
void clean_added_sound(Command& command, Film const& film);

// What is mixed or joined gets the form of the first: a narration in mono, or for the telephone, would take the film's
// stereo and its high tones away.
void keep_form_of_sound(Command& command, Film const& film);

// "[0:v][0:a][0:v][0:a]concat", or the best moment in front: ffmpeg would keep the film for its second turn, unpacked in
// memory, until the first has ended. It is opened once for each.
void open_for_each_turn(Command& command, Film const& film);

// How it leaves them, in exit.cpp.

// Whatever is seen or heard beside the film neither cuts it off nor goes on behind it, as a longer film in its corner
// would: "-shortest" is meant for a song that is longer than the film. And a part that was cut out before its filters
// ends as they leave it: half as long at twice the speed.
void end_as_asked(Command& command, Film const& film);

// "-loop 1 -i card.png -i clip.mp4 -map 1:v -map 2:a? -shortest" would never end if the clip had no sound. Without the "?"
// ffmpeg says so at once.
void end_for_certain(Command& command, Film const& film);

// Where the speed changes, or "-r" chooses a rate, ffmpeg drops and repeats pictures too late or too early: those of a
// faster film come two behind their sound. And where films are joined, it knows no rate, and writes a million pictures a
// second.
void keep_rate(Command& command, Film const& film);

// "loudnorm" gives four times as many samples, which few players take.
void lower_rate_of_sound(Command& command, Film const& film);

// When the film's sound ends, ffmpeg drops what still waits of the song beneath it: up to two seconds, since encoders hold
// as many pictures back, and it reads the film on meanwhile.
void mix_to_the_end(Command& command, Film const& film);

// What the new file holds, in output.cpp.

// A copied cut needs all pictures since the key frame before it. MP4 and its kin hide them, but not behind the
// "-avoid_negative_ts make_zero" that every forum recommends.
void hide_lead_in(Command& command, Film const& film);

// "-map 0:v" also takes the cover that a downloaded film carries, and ffmpeg ends the sound beside it at once. In a cut,
// whose beginning is long behind the cover's, all else would come later by as much.
void leave_cover_out(Command& command, Film const& film);

// "-map 0:a" of a film without sound would be an error.
void expect_no_sound(Command& command, Film const& film);

// A film's sound alone: some kinds of sound files would take its picture along.
void leave_picture_out(Command& command, Film const& film);

// ffmpeg takes one sound, and would leave the film's own in place of the song.
void take_added_song(Command& command, Film const& film);

// Where a graph mixes its sound with another film's, and nobody chooses a picture, ffmpeg takes the larger one.
void show_film_itself(Command& command, Film const& film);

// H.264 keeps the film's own kind of pixels, or a filter's, and phones, browsers and televisions play only the plain
// kind.
void make_playable(Command& command, Film const& film);

// H.264 and H.265 refuse odd sides, and "scale=-1:480" or "scale=iw/2:ih/2" gives them for one film or another.
void keep_sides_even(Command& command, Film const& film);

// Everybody writes "setsar=1:1" and "setdar=16:9", where ffmpeg reads a 16 and then another parameter.
void write_ratios(Command& command, Film const& film);

// An MP4 and a Matroska film can't have each other's as they are, and for an MP4 ffmpeg chooses no encoder by itself.
void convert_subtitles(Command& command, Film const& film);

// Few containers have room for what a camera notes beside picture and sound, and "-map 0" takes it.
void leave_data_out(Command& command, Film const& film);

// One that came up before a copied cut begins: in Matroska the picture would wait for it, and in an MP4 ffmpeg would read
// all others at wrong times. From one Matroska film to another none comes before the picture.
void leave_early_subtitles_out(Command& command, Film const& film);

// ffmpeg also takes the film's own subtitles along where the new file can hold them, and players would show them over
// those in the picture.
void burn_in_once(Command& command, Film const& film);

} // namespace aiselkwin_core::jobs::fitting
