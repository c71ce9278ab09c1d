#pragma once

// What is changed in a model's command, and why. Each rule leaves alone what it isn't about.

#include "core/ffmpeg/probe.h"
#include "core/jobs/fitting/command.h"

namespace aiselkwin_core::jobs::fitting {

using Film = ffmpeg::probe::MediaInfo;

// Where packets are copied, in copying.cpp.

// A copied picture begins at a key frame. Where the output seeks, that is the next one, which a short cut never
// reaches; where the film is sought, it is the one before.
void begin_at_key_frame(Command& command, Film const& film);

// MP4 and its kin hide what a copied cut needs from before its beginning, and a shift of its times shows all of it:
// every forum has "-avoid_negative_ts make_zero".
void hide_lead_in(Command& command, Film const& film);

// When things happen, in timing.cpp.

// Has ffmpeg seek where the filters' times are those that were meant, and cuts the part out before filters that must
// not see more: "-ss 60 -t 3 -vf reverse" would play three other seconds.
void settle_clock(Command& command, Film const& film);

// Where the sound is encoded, in sound.cpp.

// Some filters count samples and never look at the time: what follows a moment without sound, as browsers record it,
// would be heard too early from there on.
void keep_moments_without_sound(Command& command, Film const& film);

// ffmpeg takes one sound, and would leave the film's own in place of the song.
void take_added_song(Command& command, Film const& film);

// "-shortest" is meant for a song that is longer than the film. One that is shorter would cut the film off: silence
// follows it.
void outlast_song(Command& command, Film const& film);

// Where the picture is encoded, in picture.cpp.

// H.264 keeps the film's own kind of pixels, or a filter's, and phones, browsers and televisions play only the plain
// kind.
void make_playable(Command& command, Film const& film);

// ffmpeg also takes the film's own subtitles along where the new file can hold them, and players would show them over
// those in the picture.
void burn_in_once(Command& command, Film const& film);

// Where the film is sought, ffmpeg begins with the next picture, though one may stand there for long: as in recordings
// of a screen. So it reads from earlier, and drops what is too much behind the decoder.
void begin_with_standing_picture(Command& command, Film const& film);

// Half pictures would keep their comb lines for good, a picture that stands where a part begins would be missing, and
// H.264 refuses odd sides.
void mend_picture(Command& command, Film const& film);

// Where the speed changes, ffmpeg drops and repeats pictures too late or too early: those of a faster film always come two
// behind their sound.
void keep_beside_sound(Command& command, Film const& film);

} // namespace aiselkwin_core::jobs::fitting
