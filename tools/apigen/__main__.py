"""The interface compiler: reads the files of interface/ and writes what follows from them.

    python3 tools/apigen --interface interface --version 1.0.0 --output build/generated
"""

from __future__ import annotations

import argparse
import sys
from pathlib import Path

sys.path.insert(0, str(Path(__file__).parent))

from headers import Headers  # noqa: E402
from model import InterfaceError  # noqa: E402
from reader import read_interface  # noqa: E402
from tables import Tables  # noqa: E402


def write(path: Path, text: str) -> None:
    """Writes a file, and leaves one alone that already holds the text, so that nothing is rebuilt for it."""
    if path.exists() and path.read_text(encoding="utf-8") == text:
        return
    path.parent.mkdir(parents=True, exist_ok=True)
    path.write_text(text, encoding="utf-8")


def main() -> int:
    arguments = argparse.ArgumentParser(description="Writes headers and tables from the interface files.")
    arguments.add_argument("--interface", type=Path, required=True, help="folder with the interface files")
    arguments.add_argument("--version", required=True, help="of the library, as in 1.0.0")
    arguments.add_argument("--output", type=Path, required=True, help="folder for the generated files")
    options = arguments.parse_args()
    try:
        interface = read_interface(options.interface)
    except InterfaceError as error:
        print(error, file=sys.stderr)
        return 1
    headers, tables = Headers(interface, options.version), Tables(interface)
    out = options.output
    for family in interface.families:
        write(out / "include" / "tanvoro" / f"{family.file}.h", headers.family(family))
        write(out / "tables" / f"{family.file}.h", tables.declarations(family))
        write(out / "bodies" / f"{family.file}.h", tables.bodies(family))
        write(out / f"{family.file}_wire.cpp", tables.wire(family))
        write(out / f"{family.file}_calls.cpp", tables.calls(family))
    write(out / "include" / "tanvoro" / "tanvoro.h", headers.everything())
    write(out / "include" / "tanvoro" / "blocking.h", headers.blocking())
    write(out / "procedures.cpp", tables.index())
    write(out / "test_calls.cpp", tables.test_calls())
    write(out / "exports.map", tables.export_map())
    return 0


if __name__ == "__main__":
    sys.exit(main())
