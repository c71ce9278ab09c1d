#!/usr/bin/env python3
"""player_outside.py <program>: how soon the player shows what was asked for, from a key to the pixel.

Holds the program against a bare ffmpeg and, where it is installed, against mpv, all on a display of its own: medians
of ten, and the ratios. Wants a quiet machine, and of Debian's packages xvfb, dbus-daemon, ffmpeg and libxtst6."""
import ctypes
import json
import mmap
import os
import shutil
import statistics
import struct
import subprocess
import sys
import tempfile
import time
from pathlib import Path

ROUNDS = 10
SETTLED = 1.0  # seconds between two measurements: nobody presses keys without looking


class Display:
    """An X server whose picture is a file in memory, and whose keys are pressed without another process."""

    def __init__(self, folder):
        read, write = os.pipe()
        self.server = subprocess.Popen(
            ["Xvfb", "-displayfd", str(write), "-screen", "0", "1280x800x24", "-fbdir", folder, "-nolisten", "tcp"],
            pass_fds=[write], stderr=subprocess.DEVNULL)
        os.close(write)
        self.name = ":" + os.read(read, 16).decode().strip()
        with open(Path(folder) / "Xvfb_screen0", "rb") as file:
            self.memory = mmap.mmap(file.fileno(), 0, access=mmap.ACCESS_READ)
        header = struct.unpack(">25I", self.memory[:100])
        self.row, self.pixels = header[12], header[0] + header[19] * 12
        self.x11, self.test = ctypes.CDLL("libX11.so.6"), ctypes.CDLL("libXtst.so.6")
        self.x11.XOpenDisplay.restype = ctypes.c_void_p
        self.connection = ctypes.c_void_p(self.x11.XOpenDisplay(self.name.encode()))
        self.test.XTestFakeMotionEvent(self.connection, -1, 300, 300, 0)  # without a window manager keys go where it is
        self.x11.XSync(self.connection, 0)

    def press(self, symbol):
        code = self.x11.XKeysymToKeycode(self.connection, ctypes.c_ulong(symbol))
        self.test.XTestFakeKeyEvent(self.connection, code, 1, 0)
        self.test.XTestFakeKeyEvent(self.connection, code, 0, 0)
        self.x11.XSync(self.connection, 0)

    def pixel(self, at):
        start = self.pixels + at[1] * self.row + at[0] * 4
        blue, green, red = self.memory[start:start + 3]
        return red, green, blue

    def is_film(self, at):
        red, _, blue = self.pixel(at)
        return red - blue > 60

    def find_film(self):
        """The middle of the film's red field."""
        places = [(x, y) for x in range(0, 1280, 16) for y in range(0, 800, 16) if self.is_film((x, y))]
        return tuple(statistics.mean(side) // 1 for side in zip(*places)) if len(places) > 50 else None


def wait(condition, longest=30):
    """Milliseconds until it holds."""
    start = time.monotonic()
    while not (found := condition()):
        if time.monotonic() - start > longest:
            sys.exit("the film did not show what it should")
        time.sleep(0.0005)
    return (time.monotonic() - start) * 1000, found


def film(folder):
    """A minute in full HD, with a red field in the middle whose brightness tells each picture from its neighbours."""
    path = folder / "clock.mp4"
    field = "color=s=64x36:r=25:d=60,format=yuv420p,geq=lum='60+mod(N*37,120)':cb=90:cr=190"
    subprocess.run(["ffmpeg", "-v", "error", "-filter_complex",
                    f"testsrc2=s=1920x1080:r=25:d=60[a];{field},scale=960:540:flags=neighbor[b];[a][b]overlay=480:270",
                    "-f", "lavfi", "-i", "sine=d=60", "-c:v", "libx264", "-preset", "veryfast", "-g", "250",
                    "-pix_fmt", "yuv420p", path], check=True)
    return path


def processor_time(process):
    """Of it and all that it started, in seconds."""
    parents, times = {}, {}
    for stat in Path("/proc").glob("[0-9]*/stat"):
        try:
            fields = stat.read_text().rpartition(")")[2].split()
        except OSError:
            continue
        parents[int(stat.parent.name)] = int(fields[1])
        times[int(stat.parent.name)] = int(fields[11]) + int(fields[12])
    family = {process}
    while more := {child for child, parent in parents.items() if parent in family} - family:
        family |= more
    return sum(times.get(member, 0) for member in family) / os.sysconf("SC_CLK_TCK")


def measure(display, command, environment):
    """Milliseconds from the start, a seek and a step to the picture, and processor time for a second of playing."""
    def start():
        return subprocess.Popen(command, env=environment, stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)

    def end(process):
        process.terminate()
        process.wait()

    process = start()
    time.sleep(3)
    _, middle = wait(display.find_film)
    middle = tuple(int(side) for side in middle)
    end(process)
    starts = []
    for _ in range(ROUNDS):
        wait(lambda: not display.is_film(middle))
        time.sleep(SETTLED)
        process = start()
        starts.append(wait(lambda: display.is_film(middle))[0])
        time.sleep(SETTLED)
        if len(starts) < ROUNDS:
            end(process)

    def after(symbol):
        before = display.pixel(middle)
        display.press(symbol)
        passed, _ = wait(lambda: display.pixel(middle) != before)
        time.sleep(SETTLED)
        return passed

    seeks = [after(0xFF53) for _ in range(ROUNDS)]  # Right
    display.press(0xFF50)  # Home
    time.sleep(SETTLED)
    steps = [after(ord(".")) for _ in range(ROUNDS)]
    display.press(ord(" "))
    time.sleep(2)
    before = processor_time(process.pid)
    time.sleep(10)
    playing = (processor_time(process.pid) - before) / 10
    end(process)
    return {"start": statistics.median(starts), "seek": statistics.median(seeks), "step": statistics.median(steps),
            "playing": playing * 1000}


def bare_seek(path):
    """The same places, in the size that the program shows."""
    times = []
    for place in range(5, 5 * ROUNDS + 5, 5):
        start = time.monotonic()
        with subprocess.Popen(["ffmpeg", "-v", "error", "-nostdin", "-ss", str(place), "-i", path, "-an", "-vf",
                               "scale=640:360", "-f", "rawvideo", "-"], stdout=subprocess.PIPE) as ffmpeg:
            ffmpeg.stdout.read(640 * 360 * 3 // 2)
            times.append((time.monotonic() - start) * 1000)
            ffmpeg.kill()
        time.sleep(SETTLED)
    return statistics.median(times)


def main(program):
    with tempfile.TemporaryDirectory() as name:
        folder = Path(name)
        path = film(folder)
        settings = folder / "home/.config/AiSelkwin/config.v2.json"
        settings.parent.mkdir(parents=True)
        settings.write_text(json.dumps({"onboarding_seen": True, "reopen_last_video": False}))
        display = Display(name)
        try:
            environment = {key: value for key, value in os.environ.items() if not key.startswith("XDG_")}
            environment |= {"HOME": str(folder / "home"), "DISPLAY": display.name, "SDL_AUDIODRIVER": "dummy",
                            "QT_QPA_PLATFORM": "xcb"}
            ours = measure(display, [program, path], environment)
            bare = bare_seek(path)
            print(f"a seek {ours['seek']:.0f} ms, a bare ffmpeg {bare:.0f} ms: {ours['seek'] / bare:.2f}")
            print(f"a step {ours['step']:.0f} ms")
            if not shutil.which("mpv"):
                return print(f"the start {ours['start']:.0f} ms, playing {ours['playing']:.0f} ms a second (no mpv)")
            theirs = measure(display, ["mpv", "--pause", "--keep-open", "--osd-level=0", "--no-osc", "--ao=null",
                                       "--geometry=1093x614+0+0", path], environment)
            for what in theirs:
                print(f"{what} {ours[what]:.0f} ms, mpv {theirs[what]:.0f} ms: {ours[what] / theirs[what]:.2f}")
        finally:
            display.server.terminate()
            display.server.wait()


if __name__ == "__main__":
    if len(sys.argv) != 2:
        sys.exit(__doc__)
    if "DBUS_SESSION_BUS_ADDRESS" not in os.environ:
        os.execvp("dbus-run-session", ["dbus-run-session", "--", sys.executable, *sys.argv])
    main(sys.argv[1])
