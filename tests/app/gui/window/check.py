#!/usr/bin/python3
"""Uses the sample window as a person would: typing, clicking, and listening to a screen reader's bus."""

import os
import queue
import re
import subprocess
import sys
import threading
import time

import gi
from gi.repository import GLib

PATIENCE = 30

# Keys of their own for the characters that no ordinary keyboard has. Otherwise xdotool changes the keyboard while it
# types, and a busy program reads the wrong one.
KEYBOARD = """xkb_keymap {
    xkb_keycodes { include "evdev+aliases(qwerty)" };
    xkb_types { include "complete" };
    xkb_compat { include "complete" };
    xkb_symbols {
        include "pc+us"
        key <I250> { [ eacute ] };
        key <I251> { [ U1F4F7 ] };
        key <I252> { [ U65E5 ] };
        key <I253> { [ U672C ] };
    };
};"""


class Lines:
    """What a program says, line by line."""

    def __init__(self, stream):
        self.lines = queue.Queue()
        self.seen = []
        threading.Thread(target=self.read, args=(stream,), daemon=True).start()

    def read(self, stream):
        for line in stream:
            self.lines.put(line.rstrip("\n"))
        self.lines.put(None)

    def wait_for(self, pattern):
        deadline = time.monotonic() + PATIENCE
        while True:
            try:
                line = self.lines.get(timeout=max(0.01, deadline - time.monotonic()))
            except queue.Empty:
                line = None
            if line is None:
                sys.exit(f"waited in vain for {pattern!r}; heard {self.seen[-12:]}")
            self.seen.append(line)
            if found := re.search(pattern, line):
                return found

    def count_during(self, seconds):
        while not self.lines.empty():
            self.lines.get()
        time.sleep(seconds)
        return self.lines.qsize()


started = []


def start(*command, **options):
    started.append(subprocess.Popen(command, text=True, bufsize=1, **options))
    return started[-1]


def processor_ticks(process):
    fields = open(f"/proc/{process.pid}/stat").read().rsplit(")", 1)[1].split()
    return int(fields[11]) + int(fields[12])


def use(*action):
    subprocess.run(["xdotool", *action], check=True, stdout=subprocess.DEVNULL)


def click(x, y):
    use("mousemove", str(x), str(y), "click", "1")


class Reader:
    """A screen reader: it sees the controls by role and name, and hears where the keyboard's focus goes."""

    def __init__(self):
        gi.require_version("Atspi", "2.0")
        from gi.repository import Atspi

        self.atspi = Atspi
        self.heard = []
        Atspi.init()
        self.listener = Atspi.EventListener.new(lambda event: self.heard.append(self.describe(event.source)))
        self.listener.register("object:state-changed:focused")
        self.listener.register("object:state-changed:showing")

    def describe(self, item):
        focused = item.get_state_set().contains(self.atspi.StateType.FOCUSED)
        return f"{item.get_role_name()}, {item.get_name()}" + (", focused" if focused else "")

    def wait_for(self, description, look):
        deadline = time.monotonic() + PATIENCE
        while time.monotonic() < deadline:
            self.atspi.get_desktop(0).get_child_count()  # any question also takes in what was said meanwhile
            GLib.MainContext.default().iteration(False)
            if found := look():
                return found
            time.sleep(0.05)
        sys.exit(f"the screen reader waited in vain for {description!r}; it heard {self.heard}")

    def find(self, description):
        def look():
            desktop = self.atspi.get_desktop(0)
            for program in (desktop.get_child_at_index(i) for i in range(desktop.get_child_count())):
                window = program and program.get_child_at_index(0)
                for i in range(window.get_child_count() if window else 0):
                    control = window.get_child_at_index(i)
                    if control and self.describe(control) == description:
                        return control

        return self.wait_for(description, look)


def check(sample):
    subprocess.run(["xkbcomp", "-w0", "-", os.environ["DISPLAY"]], input=KEYBOARD, text=True, check=True)
    reader = Reader()  # before the program, which asks only once who listens
    program = start(sample, stdout=subprocess.PIPE, stderr=subprocess.PIPE)
    says, frames = Lines(program.stdout), Lines(program.stderr)
    says.wait_for("^active$")

    click(100, 37)
    use("type", "é📷日本")
    says.wait_for("^Name é📷日本$")
    use("key", "ctrl+z")
    says.wait_for("^Name $")
    use("key", "ctrl+shift+z", "shift+Home", "ctrl+x")
    says.wait_for("^Name $")
    use("key", "ctrl+v", "ctrl+v")
    says.wait_for("^Name é📷日本é📷日本$")
    use("mousemove", "30", "37", "mousedown", "1", "mousemove", "370", "37", "mouseup", "1", "type", "x")
    says.wait_for("^Name x$")
    use("type", " cd")
    says.wait_for("^Name x cd$")
    use("mousemove", "29", "37", "click", "--repeat", "2", "--delay", "50", "1", "type", "y")
    says.wait_for("^Name y cd$")

    use("key", "Tab")
    use("type", "one")
    use("key", "Return")
    use("type", "two")
    says.wait_for(r"^Note one\|two$")
    use("key", "Escape", "Escape")
    says.wait_for("^escape")

    click(70, 187)
    says.wait_for("^sent 1$")
    click(70, 237)
    says.wait_for("^picture 400x300 ffffff ff0000 ff800a$")

    reader.find("push button, Send")
    use("key", "Tab", "Tab", "Tab")

    def hears_send():  # again until the program knows that somebody listens
        use("key", "shift+Tab", "Tab")
        return "push button, Send, focused" in reader.heard

    reader.wait_for("focus on Send", hears_send)
    reader.atspi.Action.do_action(reader.find("push button, Send, focused"), 0)
    says.wait_for("^sent 2$")
    reader.atspi.EditableText.set_text_contents(reader.find("text, Name"), "dictated")
    says.wait_for("^Name dictated$")

    click(190, 187)
    reader.wait_for("the question", lambda: "dialog, Sure?" in reader.heard)
    use("key", "Escape")
    says.wait_for("^answered$")

    use("mousemove", "390", "290")
    frames.wait_for("^frame")
    while frames.count_during(0.3):
        pass
    before = processor_ticks(program)
    drawn = frames.count_during(float(os.environ.get("IDLE_SECONDS", "1")))
    spent = processor_ticks(program) - before
    if drawn or spent > 1:
        sys.exit(f"an idle window drew {drawn} frames and took {spent} ticks of processor time")


def main():
    reading, writing = os.pipe()
    start("Xvfb", "-noreset", "-displayfd", str(writing), "-screen", "0", "800x600x24", pass_fds=[writing],
          stderr=subprocess.DEVNULL)
    try:
        os.environ["DISPLAY"] = ":" + os.read(reading, 16).decode().strip()
        os.environ.update(QT_QPA_PLATFORM="xcb", LC_ALL="C.UTF-8")
        check(sys.argv[1])
    finally:
        for process in reversed(started):
            process.terminate()
            process.wait()


main()
