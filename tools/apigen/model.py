"""What an interface consists of, and everything that follows from a declaration."""

from __future__ import annotations

import hashlib
import re
from dataclasses import dataclass, field


def either(words: list[str], last: str = "or") -> str:
    """The words as a list in a sentence."""
    return f" {last} ".join([", ".join(words[:-1]), words[-1]] if len(words) > 1 else words)


class InterfaceError(Exception):
    """A mistake in an interface file: where it stands and what was expected there."""

    def __init__(self, where: "Place", message: str):
        super().__init__(f"{where}: error: {message}")


@dataclass(frozen=True)
class Place:
    file: str
    line: int

    def __str__(self) -> str:
        return f"{self.file}:{self.line}"


# The interface's own words for numbers, with the C type that the public headers write.
SCALARS = {
    "char": ("Char", "char"),
    "int8": ("Int8", "int8_t"),
    "uint8": ("UInt8", "uint8_t"),
    "boolean": ("Boolean", "uint8_t"),
    "int32": ("Int32", "int32_t"),
    "uint32": ("UInt32", "uint32_t"),
    "int64": ("Int64", "int64_t"),
    "uint64": ("UInt64", "uint64_t"),
    "float32": ("Float32", "float"),
}
HANDLES = {"TanvoroServerHandle": "Server", "TanvoroSessionHandle": "Session", "TanvoroNBTicket": "Ticket"}
MASKED = {"password", "new_password", "remotepassword", "application_key"}


@dataclass
class Constant:
    name: str
    value: int
    says: str
    place: Place


@dataclass
class Message:
    """A kind of message that the server sends by itself."""

    name: str
    code: int
    says: str
    place: Place


@dataclass
class EnumValue:
    value: int
    name: str
    description: str | None  # None: the placeholder text
    place: Place
    says: str | None = None  # a comment for the header where the description is a placeholder


@dataclass
class Enumeration:
    name: str
    says: str | None
    values: list[EnumValue]
    written: str  # the type as the call trace writes it
    place: Place


@dataclass
class Declared:
    """A declaration of one value, as in `char *(*tags)[]`: a parameter or a field of a record."""

    text: str
    place: Place
    name: str = ""
    base: str = ""
    pointer: str = ""  # callback: the whole text around the name; else one of the shapes below
    direction: str = "in"  # in, out, inout
    bare: bool = False  # the call trace keeps quiet about the library's allocating it
    credential: bool = False
    masked: bool = False
    cut: bool = False
    one: bool = False  # a pointer to one character, which is no text
    kept: bool = False
    wide: bool = False  # the bytes of 16-bit units, which end at a zero unit
    connection: bool = False  # its server handle is the call's; of no parameter: the first one's
    always: bool = False  # a canceled call hands it out too
    new: bool = False  # the same, and it names something that the call has made on the server
    count: str | None = None
    size: int | None = None
    size_name: str | None = None
    says: str | None = None

    # The shapes of C declarations that an interface uses, by what stands around the name.
    SHAPES = [
        (r"(?P<base>\w+) \*\(\*(?P<name>\w+)\)\[\]", "*(*)[]"),
        (r"(?P<base>\w+) \(\*(?P<name>\w+)\)\[\]", "(*)[]"),
        (r"(?P<base>\w+) \*(?P<name>\w+)\[\]", "*[]"),
        (r"(?P<base>\w+) (?P<name>\w+)\[\]", "[]"),
        (r"(?P<base>\w+) ?\*\*\* ?(?P<name>\w+)", "***"),
        (r"(?P<base>\w+) ?\*\* ?(?P<name>\w+)", "**"),
        (r"(?P<base>\w+) ?\* ?(?P<name>\w+)", "*"),
        (r"(?P<base>\w+) (?P<name>\w+)", ""),
    ]

    def __post_init__(self) -> None:
        callback = re.fullmatch(r"(\w+) \((MSWSTDCALL )?\*(\w+)\)\((.*)\)", self.text)
        if callback:
            self.base, self.name, self.pointer = "callback", callback[3], "callback"
            return
        for pattern, shape in self.SHAPES:
            match = re.fullmatch(pattern, self.text)
            if match:
                self.base, self.name, self.pointer = match["base"], match["name"], shape
                return
        raise InterfaceError(self.place, f"expected a declaration such as 'char *name', found '{self.text}'")

    @property
    def callback(self) -> bool:
        return self.pointer == "callback"


@dataclass
class Record:
    name: str
    says: str | None
    fields: list[Declared]
    owns_server_handle: bool
    place: Place
    takes_arrays: bool = False  # a program may take an array of records out by setting its count to 0


@dataclass
class Release:
    """What a function frees: a record, or the records of a list."""

    what: str
    count: str | None = None  # the parameter that holds the number of records in a list


@dataclass
class Copy:
    """A record that a function copies, and where it puts the copy."""

    source: str
    copy: str
    optional: bool = False  # a copy of nothing is nothing, and no failure


@dataclass
class Function:
    kind: str  # remote, hidden, body, local
    name: str
    parameters: list[Declared]  # of the public function, the ticket included
    says: str | None
    place: Place
    returns: str = "TanvoroResult"
    checks: str = "full"
    one_way: bool = False
    once: bool = False  # neither the request nor the work that made it is repeated after a broken connection
    sent_once: bool = False  # only the request is not
    undone_by: str | None = None  # the function that takes back what a canceled call has made on the server
    null_handle: bool = False
    blocking: bool = False  # the untraced form is exported as trpc_blocking_<name>
    physical: bool = False  # the traced remote form is exported as trpc_physical_<name>
    framed: bool = True  # false: only the trpc_blocking_ form exists
    wire: str | None = None  # name of the remote procedure when it is not the function's own
    remote: list[Declared] | None = None  # parameters of the remote form, when one stands behind the function
    remote_returns: str = "TanvoroResult"
    credentials: int = -1  # position of the handle's user name and password in the remote form
    record_work: Release | Copy | None = None  # all that the function does, so that it needs no written body

    @property
    def ticketed(self) -> bool:
        return self.kind != "local"

    @property
    def procedure(self) -> str:
        return self.wire or self.name

    @property
    def names_something(self) -> bool:
        """Whether the remote procedure's answer names what the server has made for it."""
        parameters = self.remote if self.remote is not None else self.parameters
        return bool(self.undone_by) or any(d.new for d in parameters)

    @property
    def has_body(self) -> bool:
        return self.kind in ("body", "local")


@dataclass
class Family:
    name: str
    major: int
    minor: int
    says: str
    served: bool  # the server has the family
    place: Place
    purpose: str | None = None  # what programs do with it
    file: str = ""
    notes: list[list[str]] = field(default_factory=list)  # comments for the header, line by line
    constants: list[Constant] = field(default_factory=list)
    messages: list[Message] = field(default_factory=list)
    enumerations: list[Enumeration] = field(default_factory=list)
    records: list[Record] = field(default_factory=list)
    functions: list[Function] = field(default_factory=list)
    core_functions: list[Function] = field(default_factory=list)  # of the core library: only their prototypes are here


@dataclass
class Interface:
    families: list[Family]
    fingerprints: dict[str, tuple[str, str]]

    def __post_init__(self) -> None:
        self.records = {r.name: r for f in self.families for r in f.records}
        self.enumerations = {e.name: e for f in self.families for e in f.enumerations}
        self.undoing = {g.undone_by for f in self.families for g in f.functions}

    # -- what follows from a declaration -------------------------------------------------------------------

    def type_of(self, d: Declared) -> str:
        if d.callback:
            return "Callback"
        if d.base in HANDLES:
            return HANDLES[d.base] if d.pointer == "*" else "Opaque"
        if d.base == "void":
            return "Opaque"
        if d.base in self.enumerations:
            return "Enum"
        if d.base in self.records:
            return "Record"
        if d.base == "char" and not d.one and d.pointer in ("*", "**", "*(*)[]", "*[]"):
            return "Text"
        return SCALARS[d.base][0]

    def parameter_form(self, d: Declared) -> tuple[str, bool]:
        """How a parameter's values lie, and whether the argument is the address of their place."""
        kind = self.type_of(d)
        if kind in ("Callback", "Opaque", "Server", "Session", "Ticket"):
            return "Value", False
        if d.pointer == "(*)[]":
            return ("Row" if kind == "Record" else "Array"), True
        if d.pointer == "*(*)[]":
            return "Array", True
        if d.pointer in ("*[]", "[]"):
            return "Array", False
        if kind == "Text":
            return "Value", d.pointer == "**"
        if kind == "Record":
            return "Value", d.pointer in ("**", "***")
        return "Value", d.pointer == "*"

    def field_form(self, d: Declared) -> str:
        return "Array" if d.count is not None else "Value"

    def field_type(self, d: Declared) -> str:
        if d.base == "char" and d.pointer == "*" and d.count is not None:
            return "Char"
        return self.type_of(d)

    # -- C types -------------------------------------------------------------------------------------------

    def base_type(self, base: str) -> str:
        return SCALARS[base][1] if base in SCALARS else base

    def c_parameter(self, d: Declared) -> str:
        """The parameter as the public headers declare it."""
        if d.callback:
            return self._c_callback(d.text)
        base = self.base_type(d.base)
        taken = d.direction == "in"
        if d.pointer == "*[]" and d.base == "char" and taken:
            return f"TANVORO_TEXTS {d.name}"
        if d.pointer == "*" and d.base == "char" and taken and not d.one:
            return f"const char *{d.name}"
        if d.pointer == "[]" and taken:
            return f"const {base} *{d.name}"
        stars = {"*(*)[]": "***", "(*)[]": "**", "*[]": "**", "[]": "*"}.get(d.pointer, d.pointer)
        return f"{base} {stars}{d.name}"

    def c_type(self, d: Declared) -> str:
        """The parameter's C++ type alone."""
        if d.callback:
            return re.sub(r"\*\w+\)\(", "*)(", self._c_callback(d.text), count=1)
        text = self.c_parameter(d)
        return text[: -len(d.name)].rstrip()

    def c_field(self, d: Declared) -> str:
        return re.sub(r"^\w+", lambda m: self.base_type(m[0]), d.text, count=1)

    def _c_callback(self, text: str) -> str:
        return re.sub(r"\b(int32|int64|uint64|boolean|float32)\b", lambda m: SCALARS[m[0]][1], text)

    # -- marshalling formats and fingerprints --------------------------------------------------------------

    def formats(self, parameters: list[Declared], returns: str) -> tuple[str, str]:
        """The request and the reply format of a remote procedure, one token a parameter, the last one first."""
        request, reply = [], []
        letters = {"Char": "i", "Int8": "i", "UInt8": "i", "Boolean": "b", "Int64": "l", "UInt64": "l", "Float32": "f"}
        for d in reversed(parameters):
            kind = self.type_of(d)
            if kind in ("Server", "Ticket"):
                continue
            secret = "#" if d.credential else ""
            letter = letters.get(kind, "n")
            if kind == "Session":
                request.append("%n" if d.direction == "in" else "%O")
                if d.direction == "out":
                    reply.append("%0n")
                continue
            array = "[]" in d.pointer
            if d.direction == "in":
                if array:
                    element = {"Text": f"0{secret}s", "Record": "0*{"}.get(kind, letter)
                    request.append(f"%0n@{element}")
                else:
                    request.append({"Text": f"%0{secret}s", "Record": "%0*{"}.get(kind, f"%{letter}"))
                continue
            request.append("%0*n" if d.direction == "inout" else "%O")
            if d.pointer == "*(*)[]":
                reply.append("%0n@08*s" if kind == "Text" else "%0n@08**{")
            elif d.pointer == "(*)[]":
                reply.append("%0n@8{" if kind == "Record" else f"%0n@8{letter}")
            elif array:
                reply.append(f"%0n@0{secret}s" if kind == "Text" else f"%0n@{letter}")
            elif kind == "Text":
                reply.append(f"%0{secret}8s" if secret else "%08s" if d.pointer == "**" else "%0s")
            elif kind == "Record":
                reply.append("%08*{" if d.pointer == "**" else "%0{")
            else:
                reply.append(f"%0{letter}")
        result = [] if returns == "void" else ["%n"]
        return "".join(request), "".join(result + reply)

    def fingerprint(self, name: str, parameters: list[Declared], returns: str) -> tuple[str, str]:
        """The two texts by which both ends recognise the same version of a procedure."""
        if name in self.fingerprints:
            return self.fingerprints[name]
        request, reply = self.formats(parameters, returns)
        signature = f"{name}({', '.join(d.text for d in parameters)})"
        return (
            hashlib.md5(f"{signature} {request}".encode()).hexdigest(),
            hashlib.md5(f"{signature} -> {reply}".encode()).hexdigest(),
        )
