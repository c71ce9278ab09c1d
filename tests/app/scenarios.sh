#!/bin/bash
# scenarios.sh <program>: the real window on a virtual display, with a real video and the sound going to a file. What
# was shown and heard is looked at afterwards: the exit code alone would not tell a black picture from a film.
program=$1
folder=$(mktemp -d) || exit 1
trap 'rm -rf "$folder"' EXIT
tests=$(dirname "$(realpath "$0")")
cd "$folder" || exit 1
export SDL_AUDIODRIVER=disk SDL_DISKAUDIOFILE=$folder/sound.raw LIBGL_ALWAYS_SOFTWARE=1 QT_QPA_PLATFORM=xcb

fail() {
    echo "FAILED: $1"
    exit 1
}
run() { # <scenario> [video]: its picture is in $folder
    echo "scenario $1"
    timeout 100 xvfb-run -a -s "-screen 0 1280x800x24" env TMPDIR="${temporary-$TMPDIR}" \
        "$program" --script "$1" --screenshot-dir "$folder" ${2:+"$2"} ||
        fail "the scenario $1 ended with code $?"
}

ffmpeg -v error -f lavfi -i testsrc2=size=640x360:rate=25:duration=20 -f lavfi -i sine=frequency=440:duration=20 \
    -c:v libx264 -preset ultrafast -pix_fmt yuv420p -c:a aac film.mp4 || fail "no test film"
ffmpeg -v error -f lavfi -i color=navy:size=640x360:rate=25:duration=20 -c:v libx264 -preset ultrafast \
    -pix_fmt yuv420p night.mp4 || fail "no dark film"
printf '1\n00:00:00,000 --> 00:00:20,000\nGood evening.\n' >night.srt

run smoke
run video-open film.mp4
run playing film.mp4
mv sound.raw playing.raw # the next run writes its own
run subtitles night.mp4

cmp -s 02-video-open.png 03-playing.png && fail "the picture does not move"
# White letters on the dark blue film, wherever in the window it is.
ffmpeg -v error -i 04-subtitles.png -vf format=rgb24 -f rawvideo letters.rgb
python3 - letters.rgb "$(ffprobe -v error -show_entries stream=width -of csv=p=0 04-subtitles.png)" <<'PYTHON' || fail "no subtitle was drawn"
import sys
picture, row = open(sys.argv[1], "rb").read(), 3 * int(sys.argv[2])
navy = bytes((0, 0, 128))
rows = [picture[i:i + row] for i in range(0, len(picture), row)]
film = [r[r.index(navy):r.rindex(navy)] for r in rows if r.count(navy) > 100]
sys.exit(not any(bytes((255, 255, 255)) in r for r in film))
PYTHON
python3 - playing.raw <<'PYTHON' || fail "no sound was heard"
import array, sys
samples = array.array("f", open(sys.argv[1], "rb").read()) # silent until the film opens, which may take its time
sys.exit(0 if max(map(abs, samples), default=0) > 0.01 else 1)
PYTHON

# A wish, a card, Run, a result: against a scripted model, on a film of their own each.
python3 "$tests/model.py" port &
model=$!
trap 'kill $model; rm -rf "$folder"' EXIT
until [ -f port ]; do kill -0 $model && sleep 0.05 || fail "no model"; done
export AISELKWIN_SCRIPT_LLM_URL=http://127.0.0.1:$(cat port)/v1 AISELKWIN_SCRIPT_VIDEO=$folder/full/film.mp4
for scenario in chat-seek retry compare full; do mkdir $scenario && cp film.mp4 $scenario; done
run chat
run chat-seek chat-seek/film.mp4
run retry retry/film.mp4
run compare compare/film.mp4
temporary=/gone run full # some sessions lose their folder for temporary files
[ "$(ffprobe -v error -show_entries format=duration -of csv=p=0 full/cut.mp4 | cut -c1-3)" = 2.0 ] ||
    fail "the cut is not two seconds long"

# The program ends with its window, also when a file dialog is still open.
mkdir -p "$XDG_CONFIG_HOME/AiSelkwin" # not the first start, which has a page of its own
echo '{"onboarding_seen": true}' >"$XDG_CONFIG_HOME/AiSelkwin/config.v2.json"
cat >dialog.sh <<'SHELL'
"$1" &
xdotool search --sync --onlyvisible --name '^AI Selkwin$' windowfocus --sync key Tab Tab Tab Return &&
    xdotool search --sync --onlyvisible --name '^Choose the video to open$' && "$1" --quit && wait $!
SHELL
echo "quitting with a dialog open"
timeout 100 xvfb-run -a -s "-screen 0 1280x800x24" sh dialog.sh "$program" >/dev/null ||
    fail "it did not quit, code $?"
cat >signal.sh <<'SHELL'
"$1" film.mp4 &
program=$!
xdotool search --sync --onlyvisible --name '^AI Selkwin$' && kill -TERM $program && wait $program
SHELL
echo "ended by a signal, while the sound server hangs"
mkfifo full.raw && exec 9<>full.raw && head -c 65536 /dev/zero >&9
SDL_DISKAUDIOFILE=$folder/full.raw timeout 100 xvfb-run -a -s "-screen 0 1280x800x24" sh signal.sh "$program" \
    >/dev/null || fail "a signal is no ordinary close, code $?"
echo "11 passed, 0 failed"
