#!/usr/bin/env python3
"""player_outside.py <program>: how soon the player shows what was asked for, from a key to the pixel.

Holds the program against a bare ffmpeg and, where it is installed, against mpv, by turns and each on a display of its
own: medians of ten, and the ratios. Of playing it tells the processor time. Wants two and a half minutes of a quiet
machine, and of Debian's packages xvfb, dbus-daemon, ffmpeg and libxtst6."""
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
SETTLED = 0.7  # seconds between two measurements: nobody presses keys without looking
RIGHT, PERIOD, SPACE = 0xFF53, ord("."), ord(" ")


class Display:
    """An X server whose picture is a file in memory, and whose keys are pressed without another process."""

    def __init__(self, folder):
        folder.mkdir()
        read, write = os.pipe()
        self.server = subprocess.Popen(
            ["Xvfb", "-displayfd", str(write), "-screen", "0", "1280x800x24", "-fbdir", folder, "-nolisten", "tcp"],
            pass_fds=[write], stderr=subprocess.DEVNULL)
        os.close(write)
        self.name = ":" + os.read(read, 16).decode().strip()
        with open(folder / "Xvfb_screen0", "rb") as file:
            self.memory = mmap.mmap(file.fileno(), 0, access=mmap.ACCESS_READ)
        header = struct.unpack(">25I", self.memory[:100])
        self.row, self.pixels = header[12], header[0] + header[19] * 12
        self.x11, self.test = ctypes.CDLL("libX11.so.6"), ctypes.CDLL("libXtst.so.6")
        self.x11.XOpenDisplay.restype = ctypes.c_void_p
        self.connection = ctypes.c_void_p(self.x11.XOpenDisplay(self.name.encode()))
        self.test.XTestFakeMotionEvent(self.connection, -1, 300, 200, 0)  # without a window manager keys go where it is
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

    def is_field(self, at):
        """Whether the film's first picture shows its field there: nothing else is of a dark red."""
        red, green, blue = self.pixel(at)
        return 120 < red < 220 and green < 60 and blue < 60

    def find_field(self):
        """Its middle and its size."""
        places = [(x, y) for x in range(0, 1280, 4) for y in range(0, 800, 4) if self.is_field((x, y))]
        if len(places) < 100:
            return None
        edges = [(min(side), max(side) + 4) for side in zip(*places)]
        return [(low + high) // 2 for low, high in edges], [high - low for low, high in edges]


def wait(condition, what, longest=30):
    """Milliseconds until it holds."""
    start = time.monotonic()
    while not (found := condition()):
        if time.monotonic() - start > longest:
            sys.exit(f"{what} did not show")
        time.sleep(0.0005)
    return (time.monotonic() - start) * 1000, found


def film(folder):
    """In full HD, with a red field in the middle whose brightness tells each picture from its neighbours."""
    path = folder / "clock.mp4"
    field = "color=s=64x36:r=25:d=70,format=yuv420p,geq=lum='60+mod(N*37,120)':cb=90:cr=190"
    subprocess.run(["ffmpeg", "-v", "error", "-filter_complex",
                    f"testsrc2=s=1920x1080:r=25:d=70[a];{field},scale=960:540:flags=neighbor[b];[a][b]overlay=480:270",
                    "-f", "lavfi", "-i", "sine=d=70", "-c:v", "libx264", "-preset", "veryfast", "-g", "250",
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


class Player:
    """A program that shows the film, paused on its first picture."""

    def __init__(self, command, display, environment):
        self.command, self.name, self.display = command, Path(command[0]).name, display
        self.environment = environment | {"DISPLAY": display.name}
        self.times = {"start": [], "step": [], "seek": [], "playing": []}
        self.launch()
        wait(display.find_field, f"the film in {self.name}")
        time.sleep(5)  # the first start of all keeps things for the next ones
        self.middle, self.field = display.find_field()

    def launch(self):
        self.process = subprocess.Popen(self.command, env=self.environment, stdout=subprocess.DEVNULL,
                                        stderr=subprocess.DEVNULL)

    def end(self):
        self.process.terminate()
        self.process.wait()
        wait(lambda: not self.display.is_field(self.middle), f"the end of {self.name}")

    def start(self):
        """From the command to the first picture."""
        self.end()
        time.sleep(SETTLED)
        self.launch()
        passed, _ = wait(lambda: self.display.is_field(self.middle), f"the film in {self.name}")
        self.times["start"].append(passed)
        time.sleep(SETTLED)

    def press(self, what, symbol):
        """From a key to another picture."""
        before = self.display.pixel(self.middle)
        self.display.press(symbol)
        passed, _ = wait(lambda: self.display.pixel(self.middle) != before, f"a {what} in {self.name}")
        self.times[what].append(passed)
        time.sleep(SETTLED)

    def play(self, seconds=3):
        """Processor time for a second of playing."""
        self.display.press(SPACE)
        time.sleep(0.5)
        before = processor_time(self.process.pid)
        time.sleep(seconds)
        self.times["playing"].append((processor_time(self.process.pid) - before) / seconds * 1000)
        self.display.press(SPACE)
        time.sleep(SETTLED)


def bare_seek(path, place, size):
    """Milliseconds until a new ffmpeg has given the picture in the size that the program shows."""
    start = time.monotonic()
    with subprocess.Popen(["ffmpeg", "-v", "error", "-nostdin", "-ss", str(place), "-i", path, "-an", "-vf",
                           f"scale={size[0]}:{size[1]}", "-pix_fmt", "yuv420p", "-f", "rawvideo", "-"],
                          stdout=subprocess.PIPE) as ffmpeg:
        ffmpeg.stdout.read(size[0] * size[1] * 3 // 2)
        passed = (time.monotonic() - start) * 1000
        ffmpeg.kill()
    time.sleep(SETTLED)
    return passed


def measure(path, players, size):
    """By turns, so that whatever else the machine does meets all of them. Gives the times of the bare ffmpeg."""
    for _ in range(ROUNDS):
        for player in players:
            player.start()
    for _ in range(ROUNDS):
        for player in players:
            player.press("step", PERIOD)
    for _ in range(3):
        for player in players:
            player.play()
    for player in players:  # from the beginning, so that each key leads all of them to the same place
        player.start()
    bare = []
    for number in range(ROUNDS):
        for player in players:
            player.press("seek", RIGHT)
        bare.append(bare_seek(path, 5 * (number + 1), size))
    return bare


def main(program):
    with tempfile.TemporaryDirectory() as name:
        folder = Path(name)
        path = film(folder)
        settings = folder / "home/.config/AiSelkwin/config.v2.json"
        settings.parent.mkdir(parents=True)
        settings.write_text(json.dumps({"onboarding_seen": True, "reopen_last_video": False}))
        environment = {key: value for key, value in os.environ.items() if not key.startswith("XDG_")}
        environment |= {"HOME": str(folder / "home"), "SDL_AUDIODRIVER": "dummy", "QT_QPA_PLATFORM": "xcb"}
        displays, players = [], []
        try:
            displays.append(Display(folder / "ours"))
            players.append(Player([program, path], displays[-1], environment))
            size = [2 * side // 4 * 4 for side in players[0].field]
            if shutil.which("mpv"):
                displays.append(Display(folder / "theirs"))
                # In a window of the same size. Left to itself it refuses to draw without a graphics card, and shows
                # nothing while it is paused.
                players.append(Player(["mpv", "--no-config", "--vo=gpu", "--gpu-sw", "--pause", "--keep-open", "--hr-seek",
                                       "--osd-level=0", "--no-osc", "--ao=null", "--geometry=1093x614+0+0", path],
                                      displays[-1], environment))
            bare = measure(path, players, size)
            for player in players:
                player.end()
        finally:
            for player in players:
                player.process.kill()
            for display in displays:
                display.server.terminate()
                display.server.wait()
    report({player.name: player.times for player in players} | {"a bare ffmpeg": {"seek": bare}})


def report(times):
    """A line for each pair of medians."""
    (_, ours), *others = times.items()
    for what in ours:
        median = statistics.median(ours[what])
        print(f"{what}: {median:.0f} ms" + " a second" * (what == "playing"), *(
            f"{name} {statistics.median(theirs[what]):.0f} ms: {median / statistics.median(theirs[what]):.2f}"
            for name, theirs in others if what in theirs), sep=", ")


if __name__ == "__main__":
    if len(sys.argv) != 2:
        sys.exit(__doc__)
    if "DBUS_SESSION_BUS_ADDRESS" not in os.environ:
        os.execvp("dbus-run-session", ["dbus-run-session", "--", sys.executable, *sys.argv])
    main(sys.argv[1])
