#!/usr/bin/python3
"""long_session.py <program> [rounds]: what a long session leaves behind in memory, threads and descriptors.

A round opens one of three films, plays it, seeks, asks for a cut, runs it, undoes it and looks through the settings.
Tells after each what the program holds. The thirty rounds take some minutes, and of Debian's packages xvfb,
dbus-daemon, ffmpeg, at-spi2-core, python3-gi and gir1.2-atspi-2.0."""
import json
import os
import subprocess
import sys
import tempfile
import threading
import time
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer
from pathlib import Path

import gi

FIELD = "Ask AI: cut, compress, extract audio..."
ANSWER = """Here it is.
```json
{"action": "ffmpeg", "arguments": "-t 2 -c copy", "output": "cut.mp4"}
```"""


class Model(BaseHTTPRequestHandler):
    """Plays a local language model that proposes the same cut each time."""

    def log_message(self, *_):
        pass

    def do_GET(self):
        self.reply({"models": [{"name": "model:latest"}]})

    def do_POST(self):
        self.rfile.read(int(self.headers["Content-Length"]))
        self.reply({"message": {"role": "assistant", "content": ANSWER}, "done": True, "done_reason": "stop"})

    def reply(self, answer):
        body = json.dumps(answer).encode() + b"\n"
        self.send_response(200)
        self.send_header("Content-Type", "application/x-ndjson")
        self.send_header("Content-Length", str(len(body)))
        self.end_headers()
        self.wfile.write(body)


class Hand:
    """Uses the controls by the names that a screen reader gets."""

    def __init__(self):
        gi.require_version("Atspi", "2.0")
        from gi.repository import Atspi

        self.atspi = Atspi
        Atspi.init()

    def controls(self, parent=None):
        parent = parent or self.atspi.get_desktop(0)
        for number in range(parent.get_child_count()):
            if child := parent.get_child_at_index(number):
                yield child
                yield from self.controls(child)

    def find(self, name, patience=60):
        """The last control whose name begins so, once it can be used: the newest, or the one on top."""
        end = time.monotonic() + patience
        while time.monotonic() < end:
            try:
                found = [control for control in self.controls() if (control.get_name() or "").startswith(name)
                         and control.get_state_set().contains(self.atspi.StateType.ENABLED)]
            except gi.repository.GLib.Error:  # one has gone while it was asked
                continue
            if found:
                return found[-1]
            time.sleep(0.1)
        sys.exit(f"no {name!r} among {[control.get_name() for control in self.controls()]}")

    def press(self, *names):
        for name in names:
            self.atspi.Action.do_action(self.find(name), 0)

    def write(self, name, text):
        self.atspi.EditableText.set_text_contents(self.find(name), text)


def held(process):
    """Its own memory in MB, its threads and its descriptors, once it has come to rest."""
    before, now = None, ()
    while before != now:
        time.sleep(1)
        before, now = now, tuple(len(os.listdir(f"/proc/{process}/{kind}")) for kind in ("task", "fd"))
    rollup = Path(f"/proc/{process}/smaps_rollup").read_text()
    memory = sum(int(line.split()[1]) for line in rollup.splitlines() if line.startswith("Private_"))
    return memory / 1024, *now


def films(folder):
    """Of different containers and sizes, so that nothing of one serves for the next. Each comes with its length."""
    for name, size, seconds in ("one.mp4", "1920x1080", 31), ("two.mkv", "1280x720", 32), ("three.mov", "640x480", 33):
        subprocess.run(["ffmpeg", "-v", "error", "-f", "lavfi", "-i", f"testsrc2=s={size}:r=25:d={seconds}", "-f", "lavfi",
                        "-i", f"sine=d={seconds}", "-c:v", "libx264", "-preset", "ultrafast", "-pix_fmt", "yuv420p",
                        folder / name], check=True)
        yield folder / name, f"00:{seconds}"


def play_round(hand, program, film, length):
    subprocess.run([program, film], check=True)  # it hands the film to the window that is open
    hand.find(length)
    hand.press("Play")
    time.sleep(1)
    hand.press("Pause", "Forward 10s", "Forward 10s", "Rewind 10s")
    hand.write(FIELD, "Cut it")
    hand.press("Send", "Run", "Undo the last action", "Put in the trash")
    hand.press("Settings", "AI provider", "Transcription", "About", "Close")


def main(program, rounds):
    with tempfile.TemporaryDirectory() as name:
        folder = Path(name)
        model = ThreadingHTTPServer(("127.0.0.1", 0), Model)
        threading.Thread(target=model.serve_forever, daemon=True).start()
        settings = folder / "home/.config/AiSelkwin/config.v2.json"
        settings.parent.mkdir(parents=True)
        settings.write_text(json.dumps({
            "onboarding_seen": True, "active_provider": "ollama", "provider_models": {"ollama": "model:latest"},
            "ollama_base_url": f"http://127.0.0.1:{model.server_port}"}))
        read, write = os.pipe()
        display = subprocess.Popen(["Xvfb", "-displayfd", str(write), "-screen", "0", "1280x800x24", "-noreset",
                                    "-nolisten", "tcp"], pass_fds=[write], stderr=subprocess.DEVNULL)
        for variable in [name for name in os.environ if name.startswith("XDG_")]:
            del os.environ[variable]
        os.environ |= {"HOME": str(folder / "home"), "DISPLAY": ":" + os.read(read, 16).decode().strip(),
                       "SDL_AUDIODRIVER": "dummy", "QT_QPA_PLATFORM": "xcb", "QT_LINUX_ACCESSIBILITY_ALWAYS_ON": "1"}
        hand = Hand()
        three = list(films(folder))
        window = subprocess.Popen([program, three[-1][0]])
        try:
            hand.find("Play")
            for number in range(rounds):
                play_round(hand, program, *three[number % 3])
                print("round {}: {:.0f} MB, {} threads, {} descriptors".format(number + 1, *held(window.pid)), flush=True)
        finally:
            window.terminate()
            window.wait()
            display.terminate()
            display.wait()


if __name__ == "__main__":
    if len(sys.argv) not in (2, 3):
        sys.exit(__doc__)
    if "DBUS_SESSION_BUS_ADDRESS" not in os.environ:
        os.execvp("dbus-run-session", ["dbus-run-session", "--", sys.executable, *sys.argv])
    main(sys.argv[1], int(sys.argv[2]) if len(sys.argv) > 2 else 30)
