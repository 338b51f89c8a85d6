"""Writes the files that interface/README.md shows into a folder: readme.py README FOLDER"""

import re
import sys
from pathlib import Path

text, folder = Path(sys.argv[1]).read_text(encoding="utf-8"), Path(sys.argv[2])

# A step begins with the names of its files, "**3. `print_server/scan.h` and `scan.cpp`**", and then shows them.
for names, step in re.findall(r"^\*\*\d+\. (.*?)\*\*(.*?)(?=^\*\*\d|^## )", text, re.S | re.M):
    paths = [Path(name) for name in re.findall(r"`(.*?)`", names)]
    files = re.findall(r"^```(?!sh).*?\n(.*?)^```", step, re.S | re.M)
    if len(paths) != len(files):
        sys.exit(f"{names}: expected {len(paths)} files, found {len(files)}")
    for path, content in zip(paths, files):
        place = folder / paths[0].parent / path.name
        place.parent.mkdir(parents=True, exist_ok=True)
        place.write_text(content, encoding="utf-8")
