"""The interface compiler tells whoever writes interface files where a mistake is and what was expected there."""

import subprocess
import sys
import tempfile
import unittest
from pathlib import Path

APIGEN = Path(__file__).parent.parent / "tools" / "apigen"

SESSION = "TanvoroSessionHandle *session"

# A wrong declaration, and what the compiler says about it.
MISTAKES = [
    ("remot SCAN_x()", "expected 'note', 'constant', 'message', 'enum', 'record', 'remote', 'hidden', 'body', 'local' or 'core', found 'remot'"),
    ("note remote", "expected the lines of a comment for the header, found 'remote'"),
    (f"remote SCAN_x({SESSION})", "expected a text that says what the function does, found the end of the file"),
    (f'remote SCAN_x({SESSION}) "no end', "expected a '\"' at the end of the text, found '\"'"),
    (f'remote SCAN_x({SESSION} "says"', "expected ')', found '\"says\"'"),
    (f'remote SCAN_x({SESSION}, char *a int32 b) "says"', "such as 'char *name', found 'char *a int32 b'"),
    (f'remote SCAN_x({SESSION}, int number) "says"', "or the name of a record or enumeration, found 'int'"),
    (f'remote SCAN_x({SESSION}, int32 new) "says"', "expected a name, found 'new', which is a word of C or C++"),
    (f'remote SCAN_x({SESSION}, int32 a, char *a) "says"', "function 'SCAN_x' has two entries named 'a'"),
    (f'remote SCAN_x({SESSION}, char *keys[]) "says"', "expected 'count NAME' behind the array 'keys'"),
    (f'remote SCAN_x({SESSION}, char *keys[] count n) "says"', "'keys' is counted by 'n', which function 'SCAN_x'"),
    (f'remote SCAN_x({SESSION}, int32 n, char *a[] count n) "says"', "expected an int32 behind 'a' that counts it"),
    (f'remote SCAN_x({SESSION}, out int32 n) "says"', "expected 'int32 *n', 'int32 (*n)[]' or 'int32 n[]' for an output"),
    (f'remote SCAN_x({SESSION}, char **text) "says"', "expected 'char *text' or 'char *text[]' for an input"),
    (f'remote SCAN_x({SESSION}, out char *id) "says"', "expected 'size N' behind the caller's buffer 'id'"),
    (f'remote SCAN_x({SESSION}, out char *id size MAX) "says"', "a number or a constant behind 'size', found 'MAX'"),
    (f'remote SCAN_x({SESSION}, out int8 a[] count n, int32 n) "says"', "expected 'inout int32 *n', the room in 'a'"),
    (f'remote SCAN_x({SESSION}, void *state) "says"', "expected a value that can travel as an input"),
    (f'remote SCAN_x({SESSION}, out int32 *n) one_way "says"', "a one_way function has no outputs, found 'int32 *n'"),
    (f'remote SCAN_x({SESSION}) -> int "says"', "expected 'TanvoroResult', 'int32' or 'void' behind '->'"),
    (f'remote SCAN_x({SESSION}) checks all "says"', "expected 'full', 'lenient', 'readable' or 'none', found 'all'"),
    (f'remote SCAN_x({SESSION}) undone_by SCAN_y "says"', "'SCAN_x' is undone by 'SCAN_y', which its family lacks"),
    (f'remote SCAN_x({SESSION}, out new char **id) "says"', "'SCAN_x' makes something new: expected 'once' or 'sent_once'"),
    (f'remote SCAN_x({SESSION}, char *old_password) "says"', "the call trace would show 'old_password': expected 'masked'"),
    ('local SCAN_free(char *a) frees b "says"', "'SCAN_free' has no parameter 'b'"),
    ('local SCAN_free(char *a) frees a "says"', "expected the name of a record's parameter, found 'a'"),
    ('remote SCAN_x(char *key) "says"', "expected a server handle or a session first in 'SCAN_x'"),
    (f'remote SCAN_start({SESSION}) "says"', "'SCAN_start' is declared already at "),
    ("enum ScanMode { 0 SCAN_A 0 SCAN_B }", "'ScanMode' has the value 0 already"),
    ("enum ScanMode { 0 SCAN_A 1 SCAN_A }", "'SCAN_A' is declared already at "),
    ('message page 69900 "says" message sheet 69900 "says"', "'message code 69900' is declared already at "),
    ('record ScanArea { int32 *marks "says" }', "expected 'count NAME' behind the array 'marks'"),
    ('record ScanArea { ScanArea inner "says" }', "expected 'ScanArea *inner' or 'ScanArea **inner' for a field"),
]


class Apigen(unittest.TestCase):
    def setUp(self):
        folder = tempfile.TemporaryDirectory()
        self.addCleanup(folder.cleanup)
        self.folder = Path(folder.name)
        self.file = self.folder / "scan.api"
        self.fingerprints = self.folder / "fingerprints.txt"
        self.fingerprints.write_text("")

    def compile(self, declaration: str) -> str:
        """What the compiler says about a file with this declaration in line 3."""
        self.file.write_text(f'family SCAN 1.0 "scan functions"\nremote SCAN_start({SESSION}) "says"\n{declaration}')
        command = [sys.executable, "-B", APIGEN, "--interface", self.folder, "--version", "1.2.3"]
        command += ["--output", self.folder / "out"]
        done = subprocess.run(command, capture_output=True, text=True)
        self.assertEqual(done.returncode != 0, done.stderr != "", done.stderr)
        return done.stderr

    def test_mistakes(self):
        for declaration, expected in MISTAKES:
            with self.subTest(declaration):
                said = self.compile(declaration)
                self.assertTrue(said.startswith(f"{self.file}:3: error: "), said)
                self.assertIn(expected, said)

    def test_fingerprints(self):
        self.fingerprints.write_text(f"SCAN_stop {'0' * 32} {'1' * 32}")
        self.assertEqual(
            self.compile(""),
            f"{self.fingerprints}:1: error: expected the name of a remote procedure, found 'SCAN_stop'\n",
        )

    def test_types_of_other_families(self):
        (self.folder / "copy.api").write_text('family COPY 1.0 "copy functions"\nenum CopyMode { 0 COPY_A }')
        said = self.compile(f'remote SCAN_x({SESSION}, CopyMode mode) "says"')
        self.assertIn("'CopyMode' belongs to another family; what several families use stands in common.api", said)

    def test_no_mistake(self):
        self.assertEqual(self.compile(f'remote SCAN_x({SESSION}, out char *(*a)[] count n, out int32 *n) "says"'), "")
        self.assertIn("SCAN_x(", (self.folder / "out/include/tanvoro/scan.h").read_text())


if __name__ == "__main__":
    unittest.main()
