"""Finds the mistakes that only show once every interface file has been read."""

from __future__ import annotations

from model import (
    HANDLES,
    SCALARS,
    Copy,
    Declared,
    Family,
    Function,
    Interface,
    InterfaceError,
    Place,
    Record,
    either,
)

# How a value is declared that travels to the server or back: what stands around its name, by what it is.
INPUTS = {"number": ["", "[]"], "Text": ["*", "*[]"], "Record": ["*", "*[]"], "Session": ["*"]}
OUTPUTS = {
    "number": ["*", "(*)[]", "[]"],
    "Text": ["**", "*(*)[]", "*", "*[]"],
    "Record": ["**", "*(*)[]", "*", "(*)[]"],
    "Session": ["*"],
}
FIELDS = {"number": ["", "*"], "Text": ["*", "**"], "Record": ["*", "**"], "Server": ["*"], "Opaque": ["*"]}

RETURNED = ["TanvoroResult", "int32", "void", "char *", "void *"]  # a remote procedure: the first three

FORMS = {
    "": "{} {}",
    "*": "{} *{}",
    "**": "{} **{}",
    "[]": "{} {}[]",
    "*[]": "{} *{}[]",
    "(*)[]": "{} (*{})[]",
    "*(*)[]": "{} *(*{})[]",
}

# Words that are no names in C or C++, where the public headers are used.
RESERVED = set(
    "and asm auto bool break case catch char class const continue default delete do double else enum explicit export "
    "extern false float for friend goto if inline int long mutable namespace new not operator or private protected "
    "public register requires return short signed sizeof static struct switch template this throw true try typedef "
    "typename union unsigned using virtual void volatile while xor".split()
)


class Checks:
    def __init__(self, interface: Interface):
        self.interface = interface
        self.seen: dict[str, Place] = {}

    def run(self) -> None:
        for family in self.interface.families:
            self.family(family)

    def family(self, family: Family) -> None:
        self.once(f"family {family.name}", family.place)
        for thing in [*family.constants, *family.enumerations, *family.records, *family.functions, *family.core_functions]:
            self.once(thing.name, thing.place)
        for message in family.messages:
            self.once(f"message {message.name}", message.place)
            self.once(f"message code {message.code}", message.place)
        self.functions = {function.name for function in family.functions}
        self.own = {"void", *SCALARS, *HANDLES}
        for known in self.interface.families:
            if known is family or known.file == "common":
                self.own.update(thing.name for thing in [*known.enumerations, *known.records])
        for enumeration in family.enumerations:
            for value in enumeration.values:
                self.once(value.name, value.place)
        for record in family.records:
            self.record(record)
        for function in family.functions:
            self.function(function)

    def once(self, name: str, place: Place) -> None:
        if name in self.seen:
            raise InterfaceError(place, f"'{name}' is declared already at {self.seen[name]}")
        self.seen[name] = place

    def record(self, record: Record) -> None:
        self.names(record.fields, f"record '{record.name}'")
        self.counts(record.fields)
        for field in record.fields:
            self.form(field, FIELDS, "a field")
            if field.count is None and field.pointer == ("*" if self.kind(field) == "number" else "**"):
                raise InterfaceError(field.place, f"expected 'count NAME' behind the array '{field.name}'")

    def function(self, function: Function) -> None:
        self.names(function.parameters, f"function '{function.name}'")
        returned = RETURNED if function.has_body else RETURNED[:3]
        if function.returns not in returned or function.remote_returns not in RETURNED[:3]:
            wanted = either([f"'{name}'" for name in returned])
            raise InterfaceError(function.place, f"expected {wanted} behind '->' of '{function.name}'")
        if function.undone_by and function.undone_by not in self.functions:
            raise InterfaceError(function.place, f"'{function.name}' is undone by '{function.undone_by}', which its family lacks")
        if function.kind in ("remote", "hidden") and any(d.new for d in function.parameters):
            if not (function.once or function.sent_once):
                raise InterfaceError(function.place, f"'{function.name}' makes something new: expected 'once' or 'sent_once'")
        for item in [*function.parameters, *(function.remote or [])]:
            if item.name.endswith("password") and self.kind(item) == "Text" and not item.masked:
                raise InterfaceError(item.place, f"the call trace would show '{item.name}': expected 'masked'")
        if function.record_work:
            self.record_work(function)
        if function.remote is not None:
            self.names(function.remote, f"the remote form of '{function.name}'")
            self.travels(function, function.remote)
        elif function.kind in ("remote", "hidden"):
            self.travels(function, function.parameters)

    def record_work(self, function: Function) -> None:
        """What holds for functions that free or copy a record and do nothing else."""
        work = function.record_work
        given = {d.name: d for d in function.parameters}
        named = [work.source, work.copy] if isinstance(work, Copy) else [work.what, *([work.count] if work.count else [])]
        for name in named:
            if name not in given:
                raise InterfaceError(function.place, f"'{function.name}' has no parameter '{name}'")
        if given[named[0]].base not in self.interface.records:
            raise InterfaceError(function.place, f"expected the name of a record's parameter, found '{named[0]}'")
        if not function.has_body or function.returns not in ("TanvoroResult", "void"):
            raise InterfaceError(function.place, "only a 'body' or 'local' without a value frees or copies a record")

    def names(self, items: list[Declared], owner: str) -> None:
        """What holds for parameters and fields alike."""
        places = {}
        for position, item in enumerate(items):
            if item.name in places:
                raise InterfaceError(item.place, f"{owner} has two entries named '{item.name}'")
            if item.name in RESERVED:
                raise InterfaceError(item.place, f"expected a name, found '{item.name}', which is a word of C or C++")
            places[item.name] = position
        for position, item in enumerate(items):
            if not item.callback and item.base not in self.own:
                if item.base in self.types():
                    message = f"'{item.base}' belongs to another family; what several families use stands in common.api"
                    raise InterfaceError(item.place, message)
                known = either([*SCALARS, "the name of a record or enumeration"])
                raise InterfaceError(item.place, f"expected {known}, found '{item.base}'")
            if item.count is None:
                if "[]" in item.pointer and not item.kept:
                    raise InterfaceError(item.place, f"expected 'count NAME' behind the array '{item.name}'")
            elif item.count not in places:
                raise InterfaceError(item.place, f"'{item.name}' is counted by '{item.count}', which {owner} lacks")

    @staticmethod
    def counts(items: list[Declared]) -> None:
        """The last value is unpacked first, and an array needs its count before."""
        for position, item in enumerate(items):
            if item.count and (item.count, "int32") not in [(d.name, d.base) for d in items[position:]]:
                raise InterfaceError(item.place, f"expected an int32 behind '{item.name}' that counts it")

    def types(self) -> set[str]:
        return {"void", *SCALARS, *HANDLES, *self.interface.records, *self.interface.enumerations}

    def kind(self, item: Declared) -> str:
        kind = self.interface.type_of(item)
        return "number" if item.base in SCALARS and kind != "Text" or kind == "Enum" else kind

    def form(self, item: Declared, forms: dict[str, list[str]], role: str) -> None:
        expected = forms.get(self.kind(item), [])
        if item.pointer in expected:
            return
        if not expected:
            raise InterfaceError(item.place, f"expected a value that can travel as {role}, found '{item.text}'")
        wanted = either([f"'{FORMS[form].format(item.base, item.name)}'" for form in expected])
        raise InterfaceError(item.place, f"expected {wanted} for {role}, found '{item.text}'")

    def travels(self, function: Function, parameters: list[Declared]) -> None:
        """What holds for the parameters of a remote procedure."""
        self.counts(parameters)
        if not parameters or parameters[0].base not in ("TanvoroServerHandle", "TanvoroSessionHandle"):
            raise InterfaceError(function.place, f"expected a server handle or a session first in '{function.name}'")
        for item in parameters:
            if self.kind(item) in ("Server", "Ticket"):
                continue
            if item.direction == "in":
                self.form(item, INPUTS, "an input")
            elif function.one_way:
                raise InterfaceError(item.place, f"a one_way function has no outputs, found '{item.text}'")
            elif item.direction == "inout":
                if (item.base, item.pointer) != ("int32", "*"):
                    raise InterfaceError(item.place, f"expected 'int32 *{item.name}' for an inout, found '{item.text}'")
            else:
                self.output(item, parameters)

    def output(self, item: Declared, parameters: list[Declared]) -> None:
        self.form(item, OUTPUTS, "an output")
        if self.kind(item) == "Text" and item.pointer in ("*", "*[]") and item.size is None:
            raise InterfaceError(item.place, f"expected 'size N' behind the caller's buffer '{item.name}'")
        if item.pointer in ("[]", "*[]"):
            count = next(other for other in parameters if other.name == item.count)
            if count.direction != "inout":
                raise InterfaceError(count.place, f"expected 'inout int32 *{count.name}', the room in '{item.name}'")
