"""Runs every example against the print server's program, also while that is stopped and started again.
    examples_test.py EXAMPLES_FOLDER BUILD_FOLDER"""
import os
import pathlib
import signal
import subprocess
import sys
import tempfile

examples, build = (pathlib.Path(argument).resolve() for argument in sys.argv[1:])
os.environ["LD_LIBRARY_PATH"] = str(build)  # for the one in Python

# The usual ports are free on an address of the process's own.
address = f"127.78.{os.getpid() // 250 % 250}.{os.getpid() % 250 + 1}"
started = []


def start(*command):
    started.append(subprocess.Popen([str(word) for word in command], stdin=subprocess.PIPE, stdout=subprocess.PIPE,
                                    stderr=subprocess.STDOUT, text=True))
    return started[-1]


# Runs a program as if Ctrl-C were pressed when the server has opened its job and the program has not noticed yet.
press_ctrl_c = """
import runpy, sys, time
sleep = time.sleep
def pause(seconds):
    sleep(seconds)
    if sys._getframe(1).f_locals["function"].__name__ == "DL_openSession":
        sleep(0.2)
        raise KeyboardInterrupt
time.sleep = pause
sys.argv = sys.argv[1:]
runpy.run_path(sys.argv[0], run_name="__main__")
"""


def start_example(name, *arguments):
    program = [sys.executable, examples / name] if name.endswith(".py") else [build / "examples" / name]
    return start(*program, *arguments)


def start_server():
    server = start(build / "print_server/print_server", "--address", address, "--port", 8021, "--jobs", 2)
    expect(server, "listening")
    return server


def expect(program, text):
    """Reads what a program says until the text comes."""
    said = ""
    for line in program.stdout:
        said += line
        if text in line:
            return
    raise AssertionError(f"{program.args} has not said '{text}' but:\n{said}")


def expect_end(program, status, text=""):
    said, _ = program.communicate()  # closes its input, which is like Enter
    assert program.returncode == status, f"{program.args} has ended with {program.returncode}"
    assert text in said, f"{program.args} has not said '{text}' but:\n{said}"


def run(status, text, name, *arguments):
    program = start_example(name, *arguments)
    expect(program, text)
    expect_end(program, status)


def test(folder):
    page, copy = examples / "page.ps", folder / "copy"
    runs = {  # with what each says
        "find_servers": ("practice", address),
        "first": ("UTF8_VERSION", address),
        "printers": ("logical printer: print", address),
        "copy_file": ("And back: done", address, page, copy),
        "archive_job": ("Job 100002 is in the folder", address, "100002", folder),
        "save_configuration": ("configuration is in", address, folder / "configuration"),
        "upload.py": ("The job is complete.", address, page),
        "print_file": ("page.ps is job", address, page),
        "job_log": ("guest", address),
    }
    follows = {  # until its input ends; with what each says at first, and when a job is printed
        "live_queue": ("-- and now --", "done printing"),
        "server_status": ("job data in bytes", "printed job"),
        "watch_servers": ("-- and now --", "done printing"),
    }
    files = {file.stem for file in examples.glob("*.c")} | {file.name for file in examples.glob("*.py")}
    assert files == {*runs, *follows}, f"the examples are {files}"

    server = start_server()
    expect_end(start_example("live_queue", address), 0, "-- and now --")
    followers = {name: start_example(name, address) for name in follows}
    for name, (text, _) in follows.items():
        expect(followers[name], text)
    run(0, "is job", "print_file", address, page)
    for name, (_, text) in follows.items():
        expect(followers[name], text)
    for name, (text, *arguments) in runs.items():
        run(0, text, name, *arguments)
    expect_end(start(sys.executable, "-c", press_ctrl_c, examples / "upload.py", address, page), 1, "Canceled.")
    queue, _ = start_example("live_queue", address).communicate()
    assert "  spooling " not in queue, f"a part of the job is still there:\n{queue}"
    assert copy.read_bytes() == page.read_bytes()
    assert (folder / "configuration").read_bytes().startswith(b"print server configuration")

    server.kill()
    for name in "live_queue", "server_status":
        expect(followers[name], "not responding")
        assert followers[name].wait() == 1
    for name, (_, *arguments) in runs.items():
        run(1, "No server" if name == "find_servers" else "nothing answers", name, *arguments)

    start_server()
    expect(followers["watch_servers"], "connected again")
    expect(followers["watch_servers"], "-- and now --")
    expect_end(followers["watch_servers"], 0)


def give_up(*_):
    raise TimeoutError("the examples take too long")


signal.signal(signal.SIGALRM, give_up)
signal.alarm(100)
try:
    with tempfile.TemporaryDirectory() as folder:
        test(pathlib.Path(folder))
finally:
    for program in started:
        program.kill()
