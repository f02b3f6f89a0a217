#!/usr/bin/env python3
"""media.py make FOLDER     writes what two applications say and show in two rooms
media.py compare FOLDER  fails unless each has heard and seen the other in both"""
import array
import pathlib
import sys

SECONDS = 10  # in each room
SPEECH = pathlib.Path(__file__).parent.parent / "sounds"
PICTURE = 640 * 360 * 3 // 2
GREYS = {"first": (60, 110), "second": (160, 210)}  # by room


def make(folder):
    for name, greys in GREYS.items():
        speech = (SPEECH / f"{name}.wav").read_bytes()[44:]
        (folder / f"{name}.sound").write_bytes(speech * 3)
        with open(folder / f"{name}.pictures", "wb") as film:
            for grey in greys:
                for _ in range(15 * SECONDS):
                    film.write(bytes([grey]) * PICTURE)


def compare(folder):
    for name, other in (("first", "second"), ("second", "first")):
        heard = array.array("h", (folder / f"{name}.heard").read_bytes())
        half = len(heard) // 2
        for room, part in enumerate((heard[:half], heard[half:])):
            if max(part, default=0) < 3000:
                sys.exit(f"the {name} heard nothing in room {room}")
        seen = set()
        with open(folder / f"{name}.seen", "rb") as film:
            while picture := film.read(PICTURE):
                seen.add(picture[640 * 180 + 320])
        for room, grey in enumerate(GREYS[other]):
            if not any(abs(pixel - grey) < 10 for pixel in seen):
                sys.exit(f"the {name} didn't see the other in room {room}, only {sorted(seen)}")


{"make": make, "compare": compare}[sys.argv[1]](pathlib.Path(sys.argv[2]))
