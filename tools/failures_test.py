#!/usr/bin/env python3
"""Each way to write down a failure is found: here the text says which code belongs to it."""
import pathlib
import sys
import tempfile

sys.dont_write_bytecode = True
from failures import Sources  # noqa: E402

SOURCE = """
struct Failure { int code; const char* text; };
constexpr int kNine = 9;
constexpr Failure kOne{1, "1"};
const Failure kTwo = {2, "2"};
static const Failure three{3, "3"};
const Failure four = {4, "4"};
constexpr Failure kFive[] = {{5, "5"}, {6, "6"}};
Failure Describe(int number, const char* words) { return Failure{7, "7"}; }
int ReportFailure(int code, const char* text);
int Open() { return ReportFailure(8, "8"); }
int Close() { return ReportFailure(kNine, "9"); }
int Read() { return ReportFailure(kTwo.code, {kTwo.text, " more"}); }
"""

with tempfile.TemporaryDirectory() as folder:
    (pathlib.Path(folder) / "a.cpp").write_text(SOURCE)
    found = {(code, text) for _, code, text, _ in Sources(pathlib.Path(folder)).failures() if code}
expected = {(n, str(n)) for n in range(1, 10)} | {(2, "2 more")}
if found != expected:
    sys.exit(f"missing: {expected - found}\nunexpected: {found - expected}")
