"""Reads interface files. The language is described in interface/README.md."""

from __future__ import annotations

import copy
import re
from pathlib import Path

from checks import Checks
from model import (
    MASKED,
    Constant,
    Copy,
    Declared,
    Enumeration,
    EnumValue,
    Family,
    Function,
    Interface,
    InterfaceError,
    Message,
    Place,
    Record,
    Release,
)

TOKEN = re.compile(
    r"""(?P<space>[ \t\r]+|\#[^\n]*)
      |(?P<newline>\n)
      |(?P<text>"(?:[^"\\\n]|\\.)*")
      |(?P<arrow>->)
      |(?P<version>\d+\.\d+)
      |(?P<number>-?\d+)
      |(?P<word>\w+)
      |(?P<mark>[(){},*\[\]])""",
    re.VERBOSE,
)
ESCAPES = {'\\"': '"', "\\\\": "\\", "\\n": "\n"}


class Tokens:
    def __init__(self, source: str, file: str):
        self.source, self.file, self.at = source, file, 0
        self.items: list[tuple[str, str, int, int]] = []  # kind, text, line, position
        line, position = 1, 0
        while position < len(source):
            match = TOKEN.match(source, position)
            if not match:
                expected = "a '\"' at the end of the text" if source[position] == '"' else "a declaration"
                raise InterfaceError(Place(file, line), f"expected {expected}, found '{source[position]}'")
            if match.lastgroup == "newline":
                line += 1
            elif match.lastgroup != "space":
                self.items.append((match.lastgroup, match[0], line, position))
            position = match.end()
        self.items.append(("end", "the end of the file", line, position))

    @property
    def place(self) -> Place:
        return Place(self.file, self.items[self.at][2])

    @property
    def kind(self) -> str:
        return self.items[self.at][0]

    @property
    def text(self) -> str:
        return self.items[self.at][1]

    def fail(self, expected: str) -> InterfaceError:
        found = self.text if self.kind == "end" else f"'{self.text}'"
        return InterfaceError(self.place, f"expected {expected}, found {found}")

    def take(self, kind: str, expected: str) -> str:
        if self.kind != kind:
            raise self.fail(expected)
        text = self.text
        self.at += 1
        return text

    def accept(self, text: str) -> bool:
        if self.kind != "text" and self.text == text:
            self.at += 1
            return True
        return False

    def expect(self, text: str) -> None:
        if not self.accept(text):
            raise self.fail(f"'{text}'")

    def texts(self, expected: str) -> list[str]:
        """One text, or several behind one another."""
        parts = [self.take("text", expected)]
        while self.kind == "text":
            parts.append(self.take("text", expected))
        return [re.sub(r'\\["\\n]', lambda m: ESCAPES[m[0]], part[1:-1]) for part in parts]

    def quoted(self, expected: str) -> str:
        """The same where they belong together."""
        return "".join(self.texts(expected))

    def optional_text(self) -> str | None:
        return self.quoted("a text") if self.kind == "text" else None

    def until_closing(self) -> list[tuple[str, Place]]:
        """The source between '(' and its ')', cut at the commas that stand directly in it."""
        self.expect("(")
        parts: list[tuple[str, Place]] = []
        depth, first = 0, self.at
        while True:
            if self.kind in ("end", "text"):
                raise self.fail("')'")
            if depth == 0 and self.text in (",", ")"):
                if self.at > first:
                    raw = self.source[self.items[first][3] : self.items[self.at][3]]
                    raw = re.sub(r"#[^\n]*", "", raw)
                    parts.append((" ".join(raw.split()), Place(self.file, self.items[first][2])))
                elif self.text == "," or parts:
                    raise self.fail("a parameter")
                closing = self.text == ")"
                self.at += 1
                if closing:
                    return parts
                first = self.at
                continue
            depth += {"(": 1, ")": -1}.get(self.text, 0)
            self.at += 1


class FamilyParser:
    def __init__(self, path: Path, constants: dict[str, int]):
        self.tokens = Tokens(path.read_text(encoding="utf-8"), str(path))
        self.constants = constants

    def parse(self) -> Family:
        t = self.tokens
        place = t.place
        served = not t.accept("local")
        t.expect("family")
        name = t.take("word", "the family's name")
        major, minor = t.take("version", "the family's version, as in 3.57").split(".")
        family = Family(name, int(major), int(minor), t.quoted("what the family's functions are called"), served, place)
        if t.accept("to"):
            family.purpose = t.quoted("what programs do with the functions")
        readers = {
            "note": lambda: family.notes.append(t.texts("the lines of a comment for the header")),
            "constant": lambda: family.constants.append(self.constant()),
            "message": lambda: family.messages.append(self.message()),
            "enum": lambda: family.enumerations.append(self.enumeration()),
            "record": lambda: family.records.append(self.record()),
        }
        while t.kind != "end":
            word = t.text
            if word in readers:
                t.at += 1
                readers[word]()
            elif word in ("remote", "hidden", "body", "local"):
                t.at += 1
                family.functions.append(self.function(word))
            elif t.accept("core"):
                family.core_functions.append(self.function("local"))
            else:
                expected = "'note', 'constant', 'message', 'enum', 'record', 'remote', 'hidden', 'body', 'local' or 'core'"
                raise t.fail(expected)
        return family

    def constant(self) -> Constant:
        t = self.tokens
        place = t.place
        name = t.take("word", "the constant's name")
        value = int(t.take("number", "a number"))
        self.constants[name] = value
        return Constant(name, value, t.quoted("what the constant is for"), place)

    def message(self) -> Message:
        t = self.tokens
        place = t.place
        name = t.take("word", "the message's name")
        return Message(name, int(t.take("number", "the message's code")), t.quoted("what the server tells"), place)

    def enumeration(self) -> Enumeration:
        t = self.tokens
        place = t.place
        name = t.take("word", "the enumeration's name")
        written = t.quoted("the type as the call trace writes it") if t.accept("written") else name
        result = Enumeration(name, t.optional_text(), [], written, place)
        t.expect("{")
        values: set[int] = set()
        while not t.accept("}"):
            value = int(t.take("number", "a value or '}'"))
            if value in values:
                raise InterfaceError(t.place, f"'{name}' has the value {value} already")
            values.add(value)
            place = t.place
            entry = EnumValue(value, t.take("word", "the value's name"), None, place)
            if t.accept("says"):
                entry.says = t.quoted("a comment for the header")
            else:
                entry.description = t.optional_text()
            result.values.append(entry)
        return result

    def record(self) -> Record:
        t = self.tokens
        place = t.place
        result = Record(t.take("word", "the record's name"), None, [], False, place)
        while t.text in ("owns_server_handle", "takes_arrays"):
            setattr(result, t.text, True)
            t.at += 1
        result.says = t.optional_text()
        t.expect("{")
        while not t.accept("}"):
            place, start = t.place, t.items[t.at][3]
            while t.kind in ("word", "mark") and t.text not in ("count", "{", "}", "(", ")"):
                t.at += 1
            text = " ".join(t.source[start : t.items[t.at][3]].split())
            entry = Declared(text, place)
            if t.accept("count"):
                entry.count = t.take("word", "the field that holds the number of elements")
            entry.says = t.quoted("what the field holds")
            result.fields.append(entry)
        return result

    def parameters(self) -> tuple[list[Declared], int, bool]:
        """The parameters, where the handle's credentials stand among them, and whether these are masked."""
        result: list[Declared] = []
        credentials, masked = -1, False
        for text, place in self.tokens.until_closing():
            if text in ("credentials", "masked credentials"):
                credentials, masked = len(result), text != "credentials"
            else:
                result.append(self.parameter(text, place))
        return result, credentials, masked

    def parameter(self, text: str, place: Place) -> Declared:
        marks: dict[str, object] = {}
        words = {
            "in": ("direction", "in"),
            "out": ("direction", "out"),
            "inout": ("direction", "inout"),
            **{
                word: (word, True)
                for word in ("bare", "credential", "masked", "cut", "one", "kept", "wide", "connection", "always", "new")
            },
        }
        while (match := re.match(r"(\w+) ", text)) and match[1] in words:
            key, value = words[match[1]]
            marks[key] = value
            text = text[match.end() :]
        if match := re.search(r" size (\w+)$", text):
            size = int(match[1]) if match[1].isdigit() else self.constants.get(match[1])
            if size is None:
                raise InterfaceError(place, f"expected a number or a constant behind 'size', found '{match[1]}'")
            marks["size"], marks["size_name"] = size, match[1]
            text = text[: match.start()]
        if match := re.search(r" count (\w+)$", text):
            marks["count"] = match[1]
            text = text[: match.start()]
        result = Declared(text, place, **marks)
        result.masked = result.masked or result.name in MASKED
        return result

    def function(self, kind: str) -> Function:
        t = self.tokens
        place = t.place
        name = t.take("word", "the function's name")
        parameters, credentials, masked = self.parameters()
        f = Function(kind, name, parameters, None, place)
        if kind == "local":
            f.checks = "none"
        remote = False
        while t.kind != "text":
            if t.accept("->"):
                f.returns = self.returned()
            elif t.accept("checks"):
                f.checks = t.take("word", "'full', 'lenient', 'readable' or 'none'")
                if f.checks not in ("full", "lenient", "readable", "none"):
                    raise InterfaceError(place, f"expected 'full', 'lenient', 'readable' or 'none', found '{f.checks}'")
            elif t.accept("wire"):
                f.wire = t.take("word", "the name of the remote procedure")
            elif t.accept("with"):
                t.expect("remote")
                remote = True
                if t.text == "(":
                    f.remote, _, _ = self.parameters()
                    if t.accept("->"):
                        f.remote_returns = self.returned()
            elif t.text in ("one_way", "once", "sent_once", "null_handle", "blocking", "physical"):
                setattr(f, t.text, True)
                t.at += 1
            elif t.accept("undone_by"):
                f.undone_by = t.take("word", "the function that takes back what the call has made")
            elif t.accept("frees"):
                f.record_work = self.release()
            elif t.accept("copies"):
                source = t.take("word", "the parameter that is copied")
                f.record_work = Copy(source, t.take("word", "the parameter that gets the copy"), t.accept("optional"))
            elif t.accept("unframed"):
                f.framed = False
            elif kind == "hidden":
                break
            else:
                raise t.fail("a text that says what the function does")
        f.says = t.optional_text()
        if f.ticketed and f.framed:
            ticket = Declared("TanvoroNBTicket *nbticket", place, direction="inout")
            f.parameters.append(ticket)
            if f.remote is not None:
                f.remote.append(ticket)
        if f.remote is None and (remote or credentials >= 0 or (f.wire and kind == "remote")):
            f.remote = copy.copy(f.parameters)
            if credentials >= 0:
                secret = {"credential": True, "direction": "in"}
                f.remote[credentials:credentials] = [
                    Declared("char *username", place, masked=masked, **secret),
                    Declared("char *password", place, masked=True, **secret),
                ]
        f.credentials = credentials
        if kind != "local" and f.parameters and f.parameters[0].base not in ("TanvoroServerHandle", "TanvoroSessionHandle"):
            f.checks = "ticket"
        elif kind != "local" and f.parameters[0].pointer != "*":
            f.checks = "ticket"
        return f

    def release(self) -> Release:
        t = self.tokens
        result = Release(t.take("word", "the parameter that is freed"))
        if t.accept("count"):
            result.count = t.take("word", "the parameter that holds the number of records")
        return result

    def returned(self) -> str:
        t = self.tokens
        base = t.take("word", "the type that the function returns")
        return f"{base} *" if t.accept("*") else base


def version_functions(family: Family) -> list[Function]:
    """The version functions, which every family has without declaring them."""
    place = family.place
    numbers = [
        Declared("int32 *major_version", place, direction="out"),
        Declared("int32 *minor_version", place, direction="out"),
    ]
    ticket = Declared("TanvoroNBTicket *nbticket", place, direction="inout")
    own = Function(
        "body",
        f"{family.name}_client_api_version",
        [*numbers, ticket],
        f"Gives the version of the {family.says} in this library: {family.major} and {family.minor}. "
        "No connection is needed.",
        place,
        returns="void",
        checks="ticket",
    )
    if not family.served:
        return [own]
    handle = Declared("TanvoroServerHandle *server_handle", place, direction="inout")
    asked = Function(
        "remote",
        f"{family.name}_query_api_version",
        [handle, *numbers, ticket],
        f"Asks the server for the version of its {family.says}. Both numbers keep their values when the server "
        "gives no answer, so set them to 0 before the call.",
        place,
        returns="void",
    )
    return [own, asked]


def read_fingerprints(path: Path, procedures: set[str]) -> dict[str, tuple[str, str]]:
    result = {}
    for number, line in enumerate(path.read_text(encoding="utf-8").splitlines(), 1):
        words = line.split("#")[0].split()
        if not words:
            continue
        place = Place(str(path), number)
        if len(words) != 3 or not all(re.fullmatch("[0-9a-f]{32}", word) for word in words[1:]):
            raise InterfaceError(place, "expected a name and two texts of 32 hexadecimal digits")
        if words[0] not in procedures:
            raise InterfaceError(place, f"expected the name of a remote procedure, found '{words[0]}'")
        result[words[0]] = (words[1], words[2])
    return result


def read_interface(folder: Path) -> Interface:
    constants: dict[str, int] = {}
    # The shared types come first: the other files use their constants.
    paths = sorted(folder.glob("*.api"), key=lambda path: (path.stem != "common", path.stem))
    families = []
    for path in paths:
        family = FamilyParser(path, constants).parse()
        family.file = path.stem
        family.functions[:0] = version_functions(family)
        families.append(family)
    procedures = {function.procedure for family in families for function in family.functions}
    interface = Interface(families, read_fingerprints(folder / "fingerprints.txt", procedures))
    Checks(interface).run()
    return interface
