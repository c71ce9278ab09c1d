#!/usr/bin/env python3
"""model.py <port, or a file to write one to>: plays a language model, on the loopback interface.

It speaks the chat completions that most providers have, and answers by what the newest message says. A turn's second
request, which brings the answers of the tools, gets a closing sentence."""
import json
import os
import sys
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer


def cut(arguments, output):
    return ("ffmpeg", {"arguments": arguments, "output": output})


ANSWERS = {  # what the message begins with: the answer's text, and the tools it calls
    "Seek the video to two seconds": (
        "I go there, and the two seconds before it can be cut out.",
        [("vlc_navigate", {"command": "seek", "position": "00:00:02"}), cut("-ss 00:00:00 -t 2 -c copy", "cut.mp4")],
    ),
    "Cut the first second of the video": ("Here it is.", [cut("-t 1 -vf crop=5000:5000", "retry.mp4")]),
    "The FFmpeg command failed": ("Without the crop, then.", [cut("-t 1 -c copy", "retry.mp4")]),
}


class Model(BaseHTTPRequestHandler):
    def log_message(self, *_):
        pass

    def do_GET(self):
        self.reply("application/json", json.dumps({"data": [{"id": "fake-model"}]}))

    def do_POST(self):
        request = json.loads(self.rfile.read(int(self.headers["Content-Length"])))
        message = request["messages"][-1]
        content = message["content"]
        if isinstance(content, list):
            content = "".join(part.get("text", "") for part in content)
        text, calls = "Open a video first, then I can cut it.", []
        if message["role"] == "tool":
            text = "Both are ready."
        for beginning, answer in ANSWERS.items():
            if message["role"] == "user" and content.startswith(beginning):
                text, calls = answer
        deltas = [{"content": word + " "} for word in text.split()]
        deltas += [{"tool_calls": [{"index": i, "id": f"call{i}", "type": "function",
                                    "function": {"name": name, "arguments": json.dumps(arguments)}}]}
                   for i, (name, arguments) in enumerate(calls)]
        events = [{"choices": [{"index": 0, "delta": delta}]} for delta in deltas]
        events.append({"choices": [{"index": 0, "delta": {}, "finish_reason": "tool_calls" if calls else "stop"}]})
        self.reply("text/event-stream", "".join(f"data: {json.dumps(e)}\n\n" for e in events) + "data: [DONE]\n\n")

    def reply(self, kind, body):
        body = body.encode()
        self.send_response(200)
        self.send_header("Content-Type", kind)
        self.send_header("Content-Length", str(len(body)))
        self.end_headers()
        self.wfile.write(body)


place = sys.argv[1]
server = ThreadingHTTPServer(("127.0.0.1", int(place) if place.isdigit() else 0), Model)
if not place.isdigit():
    with open(place + ".new", "w") as file:
        file.write(str(server.server_port))
    os.rename(place + ".new", place)
server.serve_forever()
