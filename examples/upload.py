#!/usr/bin/env python3
"""Sends a file to a print server, shows how far it is, and takes the job back when Ctrl-C is pressed.
    upload.py ADDRESS FILE [USER PASSWORD]"""
import ctypes
import sys
import time

PENDING = -101  # TANVORO_RESULT_PENDING

tanvoro = ctypes.CDLL("libtanvoro.so.1")
describe = tanvoro.trpc_enum_TanvoroResult_get_description
describe.restype = ctypes.c_char_p


class Ticket(ctypes.Structure):  # TanvoroNBTicket
    _fields_ = [("ticket_id", ctypes.c_int32), ("server_handle", ctypes.c_void_p)]


class Session(ctypes.Structure):  # TanvoroSessionHandle
    _fields_ = [("session_id", ctypes.c_int32), ("server_handle", ctypes.c_void_p)]


class Failure(Exception):
    pass


@ctypes.CFUNCTYPE(None, ctypes.c_char_p, ctypes.c_void_p)
def tell(text, _):
    """Gets what the library has to say, such as why a connect failed."""
    print(text.decode(errors="replace"), end="", file=sys.stderr)


def call(function, *arguments, label=None):
    """Makes a call on a ticket, so that Ctrl-C is noticed while it runs, and cancels it then."""
    ticket, percent, result = Ticket(), ctypes.c_float(), ctypes.c_int32(PENDING)
    tanvoro.NB_zero(ctypes.byref(ticket))
    started = function(*arguments, ctypes.byref(ticket))
    if started != 0:
        raise Failure(describe(started).decode())
    try:
        while result.value == PENDING:
            time.sleep(0.02)
            tanvoro.NB_checkTicket(ctypes.byref(ticket), ctypes.byref(percent), None, ctypes.byref(result))
            if label and result.value in (PENDING, 0):  # a call that has failed is at 100 percent too
                print(f"\r{label}: {percent.value:.0f} %", end="", flush=True)
    finally:
        tanvoro.NB_cancel_block_destroy(ctypes.byref(ticket))
        if label:
            print()
    if result.value != 0:
        raise Failure(describe(result.value).decode())


def upload(server, file, user):
    session = Session()
    try:
        call(tanvoro.DL_openSession, server, b"print", file, user, ctypes.byref(session))
        call(tanvoro.DL_writeFile, ctypes.byref(session), file, label="Sent")
        call(tanvoro.DL_closeSession, ctypes.byref(session))
    except BaseException:
        tanvoro.DL_cancel(ctypes.byref(session), None)  # or a part of the job would stay on the server
        raise


def main():
    if len(sys.argv) < 3:
        sys.exit("usage: upload.py ADDRESS FILE [USER PASSWORD]")
    address, file, user, password = (text and text.encode() for text in (sys.argv[1:] + [None, None])[:4])
    tanvoro.tanvoro_setTraceHook(tell, None)
    server = ctypes.c_void_p()
    try:
        call(tanvoro.INIT_connect, address, user, password, None, None, None, -1, -1, 30, 1, 0, ctypes.byref(server))
        upload(server, file, user or b"guest")
        print("The job is complete.")
    except KeyboardInterrupt:
        sys.exit("Canceled.")
    except Failure as failure:
        sys.exit(str(failure))
    finally:
        if server:
            tanvoro.INIT_disconnect(server, None)
        tanvoro.tanvoro_setTraceHook(None, None)  # Python frees tell() when the program ends


main()
