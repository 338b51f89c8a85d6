"""Writes the public headers: one per family, `tanvoro.h` for all, and `blocking.h` for the unframed forms."""

from __future__ import annotations

import html
import re
import textwrap

from model import Declared, Enumeration, Family, Function, Interface, Record, either

CONVENTIONS = """\
/*
 * Kyrel print servers: all function families.
 *
 * A program connects to a server (INIT_connectToServer), opens a session of the family that it needs (JOBM_openSession,
 * FT_openSession ...), and closes both in the end. Their records stay in place as long as they are used.
 *
 * - Results: most functions return a TanvoroResult. trpc_enum_TanvoroResult_get_description explains one in words.
 *   Why a call failed is often known better: a refused port, a wrong protocol and a port without TLS all give
 *   TANVORO_RESULT_CONNECTION_FAILED. The function that tanvoro_setTraceHook sets gets the reason as a sentence, and
 *   for a call without a ticket on the thread that makes the call.
 * - Tickets: the last parameter of most functions may be NULL; the function returns when it has done its work. Given a
 *   ticket, it returns at once and goes on by itself. The functions of nb.h show its progress and its result, cancel it
 *   and release the ticket. Until it has ended it uses what it was given (but see INIT_copyNBInputBuffers).
 *   A canceled call hands out nothing: its outputs become NULL or 0, and a session that it has opened is closed. Only
 *   what nobody else could tell comes all the same, such as the identifier of a new job, and is to be freed; the
 *   function's comment says so. For that the call may go on for up to 10 seconds after the cancel.
 * - Memory: what a function allocates belongs to the program, and the function's comment names the one that frees it.
 * - Threads: functions may be called on any thread, also on the same connection at once. Threads that make many calls
 *   at the same time get about three times as many through with a connection each. To end a thread that is in a call,
 *   cancel the call; pthread_cancel() aborts the program.
 * - Callbacks mostly run on threads of the library, which the program's language must allow (Perl does not). End all
 *   subscriptions and take the trace hook back before the program ends: an interpreter frees what would still be
 *   called, and some wait for the threads that have called them. A process that a callback starts inherits blocked
 *   signals.
 * - Broken connections: calls give TANVORO_RESULT_CONNECTION_FAILED. The server may have done what a call asked for
 *   all the same, and only its answer was lost; so it is after TANVORO_RESULT_TIMEOUT. Look before you repeat a call
 *   that must not be done twice: its comment says so. A subscription on a ticket (JOBM_getEvents and its like) does
 *   not end, it only hears nothing more. INIT_monitorServer, on a ticket, ends when the server answers no more.
 * - Reconnects: INIT_connect can renew a broken connection by itself. The count of its ticket (NB_checkTicket,
 *   NB_registerProgressCallback) grows by one with every connection that it makes. Calls that were under way wait for
 *   the new connection, as long as their time limit allows, and are made again on it; only those that must not be done
 *   twice end with TANVORO_RESULT_CONNECTION_FAILED, and so do calls that begin while there is no connection.
 *   Subscriptions go on, but what changed meanwhile is not told, and the job list that JOBM_getEvents begins with does
 *   not come again. Sessions are not opened again, and the server may have ended them. To miss nothing, open new ones
 *   then and subscribe anew.
 * - Call trace: with a file's name in the environment variable TRPCDUMP, every call is written there with its
 *   parameters; trpc_tanvoro_global_set_dumpfile changes the name while the program runs.
 */
"""

PREAMBLE = """\
#include <stddef.h>
#include <stdint.h>

/* Calling convention of the exported functions and of callbacks. */
#if defined(_WIN32) && !defined(_WIN64)
#define MSWSTDCALL __stdcall
#else
#define MSWSTDCALL
#endif

#if defined(_WIN32)
#define TANVORO_API
#else
#define TANVORO_API __attribute__((visibility("default")))
#endif

/* An array of texts that a function only reads. */
#if defined(__cplusplus)
#define TANVORO_TEXTS const char *const *
#else
#define TANVORO_TEXTS char *const *
#endif

/*
 * Short names for programs that use them. Other headers have some of these words too, such as jpeglib.h its own
 * boolean: a program that includes one defines TANVORO_NO_SHORT_TYPES first. No header of this library needs them.
 */
#if !defined(TANVORO_NO_SHORT_TYPES)
typedef uint8_t boolean;
typedef int32_t int32;
typedef uint32_t uint32;
typedef int64_t int64;
typedef uint64_t uint64;
typedef float float32;
#endif
"""

# What the comments of functions say that are not repeated on a new connection.
LEFT_OPEN = "TANVORO_RESULT_CONNECTION_FAILED leaves open whether the server has done it: look before you call again."


def comment(text: str | None, indent: str = "") -> str:
    if not text:
        return ""
    text = text.replace("*/", "* /")
    lines = textwrap.wrap(text, 108 - len(indent))
    if len(lines) == 1:
        return f"{indent}/** {lines[0]} */\n"
    body = "".join(f"{indent} * {line}\n" for line in lines)
    return f"{indent}/**\n{body}{indent} */\n"


def plain(text: str | None) -> str | None:
    """A description of a value without the markup that look-ups return with it; None when it has no words."""
    text = html.unescape(re.sub(r"<[^>]*>", "", text or ""))
    return text if re.search(r"\w", text) else None


def version_number(version: str) -> str:
    major, minor, patch = map(int, version.split("."))
    return (
        "/** The version of these headers in one number, 10203 for 1.2.3: `#if TANVORO_VERSION >= 10200`. */\n"
        f"#define TANVORO_VERSION {major * 10000 + minor * 100 + patch}\n"
    )


class Headers:
    def __init__(self, interface: Interface, version: str):
        self.interface, self.version = interface, version

    def prototype(self, name: str, parameters: list[Declared], returns: str) -> str:
        start = f"TANVORO_API {self.returned(returns)}MSWSTDCALL {name}("
        if not parameters:
            return f"{start}void);\n"
        lines = [start]
        for d in parameters:
            item = self.interface.c_parameter(d) + ("," if d is not parameters[-1] else ");")
            if len(lines[-1]) + len(item) > 109:
                lines.append("   ")
            lines[-1] += item if lines[-1].endswith("(") else f" {item}"
        return "\n".join(lines) + "\n"

    @staticmethod
    def returned(returns: str) -> str:
        base = {"int32": "int32_t "}.get(returns, returns)
        return base if base.endswith(("*", " ")) else f"{base} "

    def function(self, f: Function) -> str:
        says = f.says or ""
        buffers: dict[str, list[str]] = {}
        for d in f.parameters:
            if d.size and d.direction == "out":
                buffers.setdefault(d.size_name, []).append(d.name if d.pointer == "*" else f"each entry of {d.name}")
        for size, names in buffers.items():
            says += f" There must be room for {size} bytes in {either(names, 'and')}."
        if f.once or (f.sent_once and not f.has_body):
            says += f" {LEFT_OPEN}"
        if lasting := [d.name for d in f.parameters if d.always or d.new]:
            says += f" A canceled call still gives {either(lasting, 'and')} if the server has answered."
        return comment(says) + self.prototype(f.name, f.parameters, f.returns)

    def enumeration(self, e: Enumeration) -> str:
        entries = ",\n".join(  # C89 allows no comma behind the last one
            comment(plain(v.description) or v.says, "    ") + f"    {v.name} = {v.value}" for v in e.values
        )
        marked = any(re.search(r"<\w+>", v.description or "") for v in e.values)
        lookups = "".join(
            comment(
                f"The {what} of a {e.name}, a constant text, not to be changed or freed; NULL for a value without one."
                + (" Some hold HTML, such as <b> marks." if marked and what == "description" else "")
            )
            + f"TANVORO_API char *MSWSTDCALL trpc_enum_{e.name}_get_{what}({e.name} enum_value);\n"
            for what in ("name", "description")
        )
        return f"{comment(e.says or f'The values of {e.name}.')}enum {{\n{entries}\n}};\n\n{lookups}"

    def record(self, r: Record) -> str:
        fields = "".join(
            comment(d.says, "    ") + f"    {self.interface.c_field(d)};\n" for d in r.fields
        )
        return f"{comment(r.says)}struct {r.name} {{\n{fields}}};\n"

    @staticmethod
    def types(family: Family) -> str:
        enumerations = [f"typedef int32_t {e.name};\n" for e in family.enumerations]
        records = [f"typedef struct {r.name} {r.name};\n" for r in family.records]
        return "".join([*enumerations, *records])

    def family(self, family: Family) -> str:
        shared = family.file == "common"
        guard = f"TANVORO_{family.file.upper()}_H"
        parts = [PREAMBLE, version_number(self.version)] if shared else ["#include <tanvoro/common.h>\n"]
        if types := self.types(family):
            parts.append(types)
        parts += [comment(c.says) + f"#define {c.name} {c.value}\n" for c in family.constants]
        parts.append('#ifdef __cplusplus\nextern "C" {\n#endif\n')
        parts += [self.record(r) for r in family.records]
        parts += [self.enumeration(e) for e in family.enumerations]
        exported = [f for f in family.functions if f.framed and f.kind != "hidden"]
        parts += [self.function(f) for f in [*exported, *family.core_functions]]
        parts.append("#ifdef __cplusplus\n}\n#endif\n")
        purpose = f", to {family.purpose}" if family.purpose else ""
        says = f"Kyrel print servers: {family.says}{purpose}."
        if family.notes:
            lines = [says, *(line for note in family.notes for line in ("", *note))]
            says = "/*\n" + "".join(f" * {line}".rstrip() + "\n" for line in lines) + " */\n"
        return self.guarded(guard, says, parts)

    @staticmethod
    def guarded(guard: str, says: str, parts: list[str]) -> str:
        body = "\n".join(parts)
        about = says if says.startswith("/*") else f"/* {says} */\n"
        return f"{about}#ifndef {guard}\n#define {guard}\n\n{body}\n#endif\n"

    def everything(self) -> str:
        return self.guarded("TANVORO_TANVORO_H", CONVENTIONS, ["".join(map(self.include, self.interface.families))])

    @staticmethod
    def include(family: Family) -> str:
        """The family's line in the header for all, with words by which a newcomer finds it."""
        line = f"#include <tanvoro/{family.file}.h>"
        return f"{line:<28} /* {family.purpose} */\n" if family.purpose else f"{line}\n"

    def blocking(self) -> str:
        """The exports that run without call trace and handle checks."""
        parts = ["#include <tanvoro/tanvoro.h>\n", '#ifdef __cplusplus\nextern "C" {\n#endif\n']
        for name, f, parameters, returns in [e for family in self.interface.families for e in unframed_exports(family)]:
            says = (
                f"{f.says}"
                if not f.framed
                else f"{f.name} without call trace, handle checks and ticket."
                if name.startswith("trpc_blocking_")
                else f"The remote form of {f.name}: traced and checked, but without what the library adds to it."
            )
            parts.append(comment(says) + self.prototype(name, parameters, returns))
        name = "trpc_blocking_trpc_enum_TanvoroResult_get_name"
        parts.append(
            comment("trpc_enum_TanvoroResult_get_name without call trace.")
            + f"TANVORO_API char *MSWSTDCALL {name}(TanvoroResult enum_value);\n"
        )
        parts.append("#ifdef __cplusplus\n}\n#endif\n")
        return self.guarded("TANVORO_BLOCKING_H", "Kyrel print servers: functions without the call frame.", parts)


def unframed_exports(family: Family) -> list[tuple[str, Function, list[Declared], str]]:
    """Name, function, parameters and return type of each export beside the functions themselves."""
    result = []
    for f in family.functions:
        if f.blocking:
            result.append((f"trpc_blocking_{f.name}", f, f.parameters, f.returns))
        if f.physical:
            result.append((f"trpc_physical_{f.name}", f, f.remote or f.parameters, f.remote_returns))
    return result
