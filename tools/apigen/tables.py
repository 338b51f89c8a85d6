"""Writes the tables that both ends of the wire share, and the client's exported functions."""

from __future__ import annotations

from headers import unframed_exports
from model import HANDLES, Copy, Declared, Family, Function, Interface


def quote(text: str | None) -> str:
    if text is None:
        return "nullptr"
    escaped = text.replace("\\", "\\\\").replace('"', '\\"').replace("\n", "\\n")
    return f'"{escaped}"'


RETURNS = {"TanvoroResult": "Result", "void": "Nothing", "int32": "Int32", "char *": "Text", "void *": "Pointer"}
CHECKS = {"full": "Full", "lenient": "Lenient", "ticket": "Ticket", "readable": "Readable", "none": "None"}
ANSWERS = {"TanvoroResult": "Result", "int32": "Count", "void": "None"}
CPP_RETURNS = {"int32": "int32_t"}


class Tables:
    def __init__(self, interface: Interface):
        self.interface = interface

    # -- fields --------------------------------------------------------------------------------------------

    def field(self, d: Declared, siblings: list[Declared], record: str | None = None) -> str:
        i = self.interface
        kind = i.field_type(d) if record else i.type_of(d)
        items = [f".name = {quote(d.name)}"]
        if not record:
            items.append(f".declaration = {quote(d.text)}")
        items.append(f".type = Type::{kind}")
        form, indirect = (i.field_form(d), False) if record else i.parameter_form(d)
        if form != "Value":
            items.append(f".form = Form::{form}")
        if d.direction != "in":
            items.append(f".direction = Direction::{'Out' if d.direction == 'out' else 'InOut'}")
        if indirect:
            items.append(".indirect = true")
        returned = indirect and d.direction == "out" and not d.bare
        if returned and (form != "Value" or kind in ("Text", "Record")):
            items.append(".allocated = true")
        for mark in ("credential", "masked", "cut", "kept", "wide"):
            if getattr(d, mark):
                items.append(f".{mark} = true")
        if d.always or d.new:
            items.append(".lasting = true")
        if not record and (kind == "Record" or d.base in HANDLES and kind == "Opaque"):
            items.append(f".levels = {d.pointer.count('*')}")
        if d.count is not None:
            items.append(f".count = {[s.name for s in siblings].index(d.count)}")
        if record:
            items.append(f".offset = offsetof({record}, {d.name})")
        if d.size:
            items.append(f".capacity = {d.size}")
        if kind == "Record":
            items.append(f".record = &{d.base}_record")
        if kind == "Enum":
            items.append(f".enumeration = &{d.base}_enum")
        return f"    {{{', '.join(items)}}},\n"

    def fields(self, name: str, items: list[Declared], record: str | None = None) -> str:
        if not items:
            return ""
        entries = "".join(self.field(d, items, record) for d in items)
        return f"constinit const Field {name}_fields[{len(items)}] = {{\n{entries}}};\n"

    @staticmethod
    def span(name: str, items: list[Declared]) -> str:
        return f"{{{name}_fields, {len(items)}}}" if items else "{}"

    # -- both ends -----------------------------------------------------------------------------------------

    def procedures(self) -> list[tuple[str, Function, str]]:
        """Remote procedures: name, function and the name of its parameters' table."""
        result = []
        for family in self.interface.families:
            result += [(name, f, table) for name, f, table in self.family_procedures(family)]
        return result

    @staticmethod
    def family_procedures(family: Family) -> list[tuple[str, Function, str]]:
        result = []
        for f in family.functions:
            if f.remote is not None:
                result.append((f.procedure, f, f"physical_{f.name}"))
            elif f.kind in ("remote", "hidden"):
                result.append((f.procedure, f, f.name))
        return result

    def declarations(self, family: Family) -> str:
        """A family's message codes, and the names of its tables."""
        lines = ["#pragma once\n", '#include "platform/table.h"']
        if family.file != "common":
            lines.append('#include "tables/common.h"')
        lines += [f"#include <tanvoro/{family.file}.h>\n", "namespace tanvoro {\n"]
        for m in family.messages:
            lines += [f"/// {m.says}", f"inline constexpr int32_t message_{m.name} = {m.code};"]
        lines += [f"extern const Enumeration {e.name}_enum;" for e in family.enumerations]
        for r in family.records:
            lines.append(f"extern const Record {r.name}_record;")
            lines.append(f"template <> inline const Record &record_of<{r.name}>() noexcept {{ return {r.name}_record; }}")
        lines.append(f"extern const Family {family.name}_family;")
        for f in family.functions:
            if f.parameters:
                lines.append(f"extern const Field {f.name}_fields[{len(f.parameters)}];")
            if f.remote:
                lines.append(f"extern const Field physical_{f.name}_fields[{len(f.remote)}];")
        lines += [f"extern const Procedure {name}_procedure;" for name, _, _ in self.family_procedures(family)]
        return "\n".join(lines) + "\n\n} // namespace tanvoro\n"

    def wire(self, family: Family) -> str:
        out = [f'#include "tables/{family.file}.h"\n\n#include <cstddef>\n\nnamespace tanvoro {{\n\n']
        out.append(
            f"constinit const Family {family.name}_family = "
            f"{{{quote(family.name)}, {family.major}, {family.minor}}};\n\n"
        )
        for e in family.enumerations:
            entries = "".join(
                f"    {{{v.value}, {quote(v.name)}, {quote(v.description or f'<no description for {v.name}>')}}},\n"
                for v in e.values
            )
            out.append(f"static constexpr EnumValue {e.name}_values[] = {{\n{entries}}};\n")
            out.append(f"constinit const Enumeration {e.name}_enum = {{{quote(e.name)}, {e.name}_values}};\n\n")
        for r in family.records:
            out.append("static " + self.fields(f"{r.name}_record", r.fields, r.name))
            out.append(
                f"constinit const Record {r.name}_record = {{{quote(r.name)}, sizeof({r.name}), "
                f"{r.name}_record_fields, {str(r.owns_server_handle).lower()}, {str(r.takes_arrays).lower()}}};\n\n"
            )
        for f in family.functions:
            out.append(self.fields(f.name, f.parameters))
            if f.remote is not None:
                out.append(self.fields(f"physical_{f.name}", f.remote))
        out.append("\n")
        for name, f, table in self.family_procedures(family):
            parameters = f.remote if f.remote is not None else f.parameters
            returns = f.remote_returns if f.remote is not None else f.returns
            first, second = self.interface.fingerprint(name, parameters, returns)
            out.append(
                f"constinit const Procedure {name}_procedure = {{\n"
                f"    {quote(name)}, &{family.name}_family, {self.span(table, parameters)},\n"
                f"    {quote(first)}, {quote(second)},\n"
                f"    Answer::{ANSWERS[returns]}, {str(f.one_way).lower()}, {str(f.names_something).lower()}}};\n"
            )
        out.append("\n} // namespace tanvoro\n")
        return "".join(out)

    def index(self) -> str:
        """The list of all procedures, and the look-up by name."""
        names = sorted({name for name, _, _ in self.procedures()})
        entries = "".join(f"    &{name}_procedure,\n" for name in names)
        declarations = "".join(f"extern const Procedure {name}_procedure;\n" for name in names)
        return (
            '#include "platform/table.h"\n\n#include <algorithm>\n\nnamespace tanvoro {\n\n'
            f"{declarations}\n"
            f"static constexpr const Procedure *all[] = {{\n{entries}}};\n\n"
            "std::span<const Procedure *const> procedures() noexcept { return all; }\n\n"
            "const Procedure *find_procedure(std::string_view name) noexcept {\n"
            "    const auto found = std::ranges::lower_bound(\n"
            "        all, name, {}, [](const Procedure *p) { return std::string_view(p->name); });\n"
            "    return found != std::end(all) && name == (*found)->name ? *found : nullptr;\n"
            "}\n\n} // namespace tanvoro\n"
        )

    # -- the client ----------------------------------------------------------------------------------------

    def arguments(self, parameters: list[Declared]) -> str:
        return ", ".join(self.interface.c_parameter(d) for d in parameters)

    def unpacked(self, parameters: list[Declared]) -> str:
        return ", ".join(f"argument<{self.interface.c_type(d)}>(a[{i}])" for i, d in enumerate(parameters))

    def forms(self, f: Function) -> list[tuple[str, list[Declared], str]]:
        """The C++ functions that the library's own code calls for one declaration."""
        result = [(f"trpc_blocking_{f.name}", f.parameters, f.returns)] if f.kind != "hidden" else []
        if f.remote is not None or f.kind == "hidden":
            parameters = f.remote if f.remote is not None else f.parameters
            returns = f.remote_returns if f.remote is not None else f.returns
            result.append((f"trpc_physical_{f.name}", parameters, returns))
            result.append((f"trpc_blocking_physical_{f.name}", parameters, returns))
        return result

    def bodies(self, family: Family) -> str:
        """What the hand-written code of a family defines and calls."""
        out = [
            f"// The {family.says} as the library's own code calls them. trpc_blocking_ forms run at once and\n"
            "// without a trace; trpc_physical_ forms are remote procedures behind the call frame, and\n"
            "// trpc_blocking_physical_ forms are the same without it.\n"
            f'#pragma once\n\n#include "call/function.h"\n#include "tables/{family.file}.h"\n\n'
            "namespace tanvoro {\n\n"
        ]
        for f in family.functions:
            for name, parameters, returns in self.forms(f):
                out.append(f"{CPP_RETURNS.get(returns, returns)} {name}({self.arguments(parameters)});\n")
        out.append("\n} // namespace tanvoro\n")
        return "".join(out)

    def definition(self, name: str, table: str, f: Function, physical: bool) -> str:
        """The Function of an exported function or of a remote form."""
        parameters = f.remote if physical and f.remote is not None else f.parameters
        returns = f.remote_returns if physical and f.remote is not None else f.returns
        traced = f.procedure if physical else f.name
        items = [
            f".name = {quote(traced)}",
            f".parameters = {self.span(table, parameters)}",
            f".returns = Returns::{RETURNS[returns]}",
            f".checks = Checks::{CHECKS[f.checks]}",
        ]
        if not f.ticketed:
            items.append(".ticketed = false")
        if f.null_handle:
            items.append(".null_handle = true")
        for place, parameter in enumerate(parameters):
            if parameter.connection:
                items.append(f".connection = {place}")
        if physical:
            items.append(".exported = false")
        if not physical and f.remote_returns == "int32":
            count = next(i for i, d in enumerate(f.parameters) if (d.direction, d.base) == ("out", "int32"))
            items.append(f".answer = {count}")
        if f.once:
            items.append(".once = true")
        if f.sent_once:
            items.append(".sent_once = true")
        if f.undone_by:
            items.append(f".undone_by = &{f.undone_by}_function")
        if f.name in self.interface.undoing:
            items.append(".undoes = true")
        if physical:
            items.append(f".procedure = &{f.procedure}_procedure")
        elif f.has_body:
            items.append(f".body = {f.name}_body")
        elif f.remote is not None:
            items.append(f".credentialed = &physical_{f.name}_function")
            if f.credentials >= 0:
                items.append(f".credentials = {f.credentials}")
        else:
            items.append(f".procedure = &{f.name}_procedure")
        return f"extern constinit const Function {name}_function = {{{', '.join(items)}}};\n"

    def calls(self, family: Family) -> str:
        out = [
            f'#include "bodies/{family.file}.h"\n#include "call/export.h"\n\n'
            "namespace tanvoro {\n\n"
        ]
        out += [f"extern const Function {name}_function;\n" for name in sorted({f.undone_by for f in family.functions} - {None})]
        exports = []
        for e in family.enumerations:
            for what in ("name", "description"):
                name = f"trpc_enum_{e.name}_get_{what}"
                out.append(
                    f"static constexpr Field {name}_fields[] = {{\n    {{.name = \"enum_value\", .declaration = "
                    f"{quote(f'{e.written} enum_value')}, .type = Type::Enum, .enumeration = &{e.name}_enum}},\n}};\n"
                    f"static Slot {name}_body(const Slot *a) {{ return enum_{what}({e.name}_enum, a[0].i32); }}\n"
                    f"extern constinit const Function {name}_function = {{.name = {quote(name)}, .parameters = {name}_fields, "
                    f".returns = Returns::Text, .checks = Checks::None, .ticketed = false, .body = {name}_body}};\n"
                )
                exports.append(self.export(name, f"{name}_function", [Declared(f"{e.name} enum_value", e.place)], "char *"))
        for f in family.functions:
            if f.remote is not None or f.kind == "hidden":
                table = f"physical_{f.name}" if f.remote is not None else f.name
                out.append(self.definition(f"physical_{f.name}", table, f, physical=True))
                for name, parameters, returns in self.forms(f)[-2:]:
                    run = "run" if name.startswith("trpc_blocking_") else "call"
                    call = f"tanvoro::{run}(physical_{f.name}_function, arguments_)"
                    out.append(f"{CPP_RETURNS.get(returns, returns)} {self.wrapper(name, call, parameters, returns)}")
            if f.kind == "hidden":
                continue
            if f.has_body:
                if not f.framed:
                    continue
                if f.name == f"{family.name}_client_api_version":
                    out.append(
                        f"void trpc_blocking_{f.name}(int32_t *major_version, int32_t *minor_version, TanvoroNBTicket *) {{\n"
                        f"    store_version({family.name}_family, major_version, minor_version);\n}}\n"
                    )
                if f.record_work:
                    out.append(self.record_work(f))
                call = f"trpc_blocking_{f.name}({self.unpacked(f.parameters)})"
                used = "const Slot *a" if f.parameters else "const Slot *"
                value = f"    {call};\n    return {{}};\n" if f.returns == "void" else f"    return slot({call});\n"
                out.append(f"static Slot {f.name}_body({used}) {{\n{value}}}\n")
            out.append(self.definition(f.name, f.name, f, physical=False))
            if not f.has_body:
                call = f"tanvoro::run({f.name}_function, arguments_)"
                body = self.wrapper(f"trpc_blocking_{f.name}", call, f.parameters, f.returns)
                out.append(f"{CPP_RETURNS.get(f.returns, f.returns)} {body}")
            exports.append(self.export(f.name, f"{f.name}_function", f.parameters, f.returns))
        out.append("\n} // namespace tanvoro\n\n" + "".join(exports) + self.unframed(family))
        return "".join(out)

    def record_work(self, f: Function) -> str:
        """The body of a function that frees or copies a record and does nothing else."""
        work = f.record_work
        if isinstance(work, Copy):
            used = [work.copy, work.source]
            how = "copy_if_any" if work.optional else "copy_for_program"
        else:
            used = [work.what, *([work.count] if work.count else [])]
            how = "free_list" if work.count else "free_record"
        parameters = ", ".join(
            self.interface.c_parameter(d) if d.name in used else self.interface.c_type(d) for d in f.parameters
        )
        call = f"tanvoro::{how}({', '.join(used)})"
        if f.returns == "void":
            body = f"    {call};\n"
        elif isinstance(work, Copy):
            body = f"    return {call};\n"
        else:
            body = f"    {call};\n    return TANVORO_RESULT_OK;\n"
        return f"{f.returns} trpc_blocking_{f.name}({parameters}) {{\n{body}}}\n"

    def unframed(self, family: Family) -> str:
        """The exports that have no call frame."""
        out = []
        if family.file == "common":
            out.append(
                'extern "C" TANVORO_API char *MSWSTDCALL '
                "trpc_blocking_trpc_enum_TanvoroResult_get_name(TanvoroResult enum_value) {\n"
                "    return tanvoro::argument<char *>("
                "tanvoro::enum_name(tanvoro::TanvoroResult_enum, enum_value));\n}\n"
            )
        for name, _, parameters, returns in unframed_exports(family):
            names = ", ".join(d.name for d in parameters)
            kind = CPP_RETURNS.get(returns, returns)
            out.append(
                f'extern "C" TANVORO_API {kind} MSWSTDCALL {name}({self.arguments(parameters)}) {{\n'
                f"    return tanvoro::guarded<{kind}>([&] {{ return tanvoro::{name}({names}); }});\n}}\n"
            )
        return "".join(out)

    def wrapper(self, name: str, call: str, parameters: list[Declared], returns: str) -> str:
        """A function that hands its arguments on as a block. What it says itself is named as no parameter would be."""
        kind = CPP_RETURNS.get(returns, returns)
        if parameters:
            items = ", ".join(f"tanvoro::slot({d.name})" for d in parameters)
            block = f"    tanvoro::Slot arguments_[] = {{{items}}};\n"
        else:
            block = "    tanvoro::Slot *arguments_ = nullptr;\n"
        value = f"    {call};\n" if returns == "void" else f"    return tanvoro::argument<{kind}>({call});\n"
        return f"{name}({self.arguments(parameters)}) {{\n{block}{value}}}\n"

    def export(self, name: str, function: str, parameters: list[Declared], returns: str) -> str:
        kind = CPP_RETURNS.get(returns, returns)
        body = self.wrapper(name, f"tanvoro::call(tanvoro::{function}, arguments_)", parameters, returns)
        return f"TANVORO_API {kind} MSWSTDCALL {body}"

    def exported(self) -> list[Function]:
        return [
            f
            for family in self.interface.families
            for f in family.functions
            if f.framed and f.kind != "hidden"
        ]

    def export_map(self) -> str:
        names = [f.name for f in self.exported()]
        names += [f"trpc_enum_{e}_get_{what}" for e in self.interface.enumerations for what in ("name", "description")]
        for family in self.interface.families:
            names += [name for name, _, _, _ in unframed_exports(family)]
        names.append("trpc_blocking_trpc_enum_TanvoroResult_get_name")
        return "{\nglobal:\n" + "".join(f"    {name};\n" for name in sorted(names)) + "local:\n    *;\n};\n"

    def test_calls(self) -> str:
        """For the tests: every exported function, called with the arguments of a block."""
        out = [
            '#include "test_calls.h"\n\n'
            + "".join(f'#include "tables/{family.file}.h"\n' for family in self.interface.families)
            + "\nnamespace tanvoro {\n\n"
            "static constexpr ExportedCall all[] = {\n"
        ]
        for f in self.exported():
            call = f"::{f.name}({self.unpacked(f.parameters)})"
            used = "const Slot *a" if f.parameters else "const Slot *"
            body = f"{call}; return Slot{{}};" if f.returns == "void" else f"return slot({call});"
            procedure = f"&{f.procedure}_procedure" if f.remote is not None or f.kind == "remote" else "nullptr"
            out.append(
                f"    {{{quote(f.name)}, {self.span(f.name, f.parameters)}, {procedure},\n"
                f"     {str(f.kind == 'remote').lower()}, []({used}) {{ {body} }}}},\n"
            )
        out.append("};\n\nstd::span<const ExportedCall> exported_calls() noexcept { return all; }\n\n} // namespace tanvoro\n")
        return "".join(out)
