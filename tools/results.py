#!/usr/bin/env python3
"""Writes the page of results from the sources, where code and text of a failure stand together:

    constexpr Failure kNotConnected{1117, "Action impossible while not connected."};
    return ReportFailure(kCannotOpen, {"Can not open file: ", path});

    results.py [--check] SOURCES PAGE

With --check nothing is written, and the result is 1 while the page differs."""
import functools
import pathlib
import re
import sys

# What a host works with when it meets the failures of a file; the longest match holds.
SECTIONS = {
    "Every component": ["component", "components", "runtime", "platform", "crypto"],
    "EDI readers, writers and translators": ["edi"],
    "XML and JSON": ["xml", "json"],
    "Connections": ["net", "runtime/SocketSettings"],
    "TLS": ["net/tls"],
    "Logins by NTLM, Negotiate and Kerberos": ["auth"],
    "HTTP": ["http"],
    "AS2": ["as2"],
    "Signed, encrypted and compressed messages": ["mime"],
    "Certificates and keys": ["pki"],
    "SFTP": ["ssh"],
    "FTP": ["ftp"],
    "MLLP": ["mllp"],
    "SMTP and HTMLMailer": ["mail", "mail/smtp", "mail/html"],
    "POP": ["mail/pop"],
    "IMAP": ["mail/imap"],
    "The system's HTTP client": ["http/platform"],
}
# Classes that no component uses.
UNUSED = ("json/JsonDocumentWriter", "mime/compress/Archive", "mime/compress/GzipArchive",
          "net/info", "net/udp/RawFrame", "runtime/encoder", "ssh/SshCommandClient")
# Calls that take a code and its text, or the pieces of one.
REPORTS = re.compile(r"\b(?:Report(?:Failure|ToOwner|Error|FileFailure)|Fail\w*|Refusal|Set)\b")
CONSTANT = re.compile(r"(\w+ :: )*k[A-Z]\w*")
TOKEN = re.compile(r"""//[^\n]*|/\*.*?\*/|"(?:\\.|[^"\\\n])*"|'(?:\\.|[^'\\\n])+'|[A-Za-z_]\w*"""
                   r"""|\d[\w'.]*|::|->|\S""", re.S)
OPEN, CLOSE = "({[", ")}]"
GAP = "…"
START = "<!-- handwritten: scripts/describe keeps the text from here -->"
END = "<!-- handwritten: to here -->"
HEAD = """# Results

Written by `scripts/describe` from the sources, where each failure has its code and text. "…" stands
for what differs from case to case, and where it is alone, for texts that only a run can tell.
"""


def parts(tokens, at, separator=",", ends=CLOSE):
    """The lists of tokens between the separators, from `at` to the end of what surrounds it."""
    found, depth = [[]], 0
    while depth > 0 or tokens[at] not in ends:
        depth += (tokens[at] in OPEN) - (tokens[at] in CLOSE)
        if depth == 0 and tokens[at] == separator:
            found.append([])
        else:
            found[-1].append(tokens[at])
        at += 1
    return found


def choices(tokens):
    """What a conditional expression may give; any other gives itself."""
    return parts(tokens[tokens.index("?") + 1:] + [")"], 0, ":") if "?" in tokens else [tokens]


def value_of(expression, tokens, at):
    """What a local variable was made of, if the expression is one."""
    name = expression[0] if expression[1:2] in ([], ["."]) else ""
    if re.fullmatch(r"[a-z]\w*", name):
        for start in range(at, max(at - 300, 0), -1):
            if tokens[start:start + 2] == [name, "="]:
                return parts(tokens, start + 2, "", ends=";" + CLOSE)[0]
    return expression


class Source:
    """One file: its tokens, and what its constants and failures are made of."""

    def __init__(self, file):
        self.text = file.read_text()

    @functools.cached_property
    def includes(self):
        return re.findall(r'^#include "([^"]+)"', self.text, re.M)

    @functools.cached_property
    def scopes(self):
        return set(re.findall(r"^\s*(?:class|struct|namespace) (\w+)", self.text, re.M))

    @functools.cached_property
    def tokens(self):
        return [t for t in TOKEN.findall(self.text) if not t.startswith(("//", "/*"))]

    def constant(self, name):
        """What a constant is made of; None if it does not stand here."""
        if not re.search(rf"\b{name}(\[\])? ?[={{]", self.text):
            return None
        for at in (i for i, token in enumerate(self.tokens) if token == name):
            value = at + 1 + 2 * (self.tokens[at + 1:at + 3] == ["[", "]"])
            if self.tokens[at - 1] == "Failure" and self.tokens[value] == "{":
                return parts(self.tokens, value + 1)
            if self.tokens[value] == "=":
                return parts(self.tokens, value + 1, ends=";" + CLOSE)[:1]
        return None


class Sources:
    def __init__(self, root):
        self.files = {file.relative_to(root).as_posix(): Source(file)
                      for file in sorted(root.rglob("*.*")) if file.suffix in (".h", ".cpp")}

    def visible_from(self, path):
        """The file and all that it includes, the nearest first."""
        seen = [path]
        for file in seen:
            yield file
            seen += [i for i in self.files[file].includes if i in self.files and i not in seen]

    @functools.lru_cache(maxsize=None)
    def look_up(self, path, name):
        """Where a constant stands, and what it is made of."""
        *scope, name = [token for token in name if token != "::"]
        for file in self.visible_from(path):
            if set(scope) <= self.files[file].scopes and (value := self.files[file].constant(name)):
                return file, value
        return path, None

    def code(self, path, tokens):
        """The number that the tokens stand for; None if only a run can tell."""
        if tokens[:5] == ["static_cast", "<", "int", ">", "("]:
            tokens = tokens[5:-1]
        if tokens[-2:] == [".", "code"]:
            tokens = tokens[:-2]
        digits = "".join(tokens).replace("'", "")
        if re.fullmatch(r"-?(\d+|0x[\dA-Fa-f]+)", digits):
            number = int(digits, 0)
            return number - 2**32 if number >= 2**31 else number
        if CONSTANT.fullmatch(" ".join(tokens)):
            file, value = self.look_up(path, tuple(tokens))
            return self.code(file, value[0]) if value else None
        return None

    def text(self, path, tokens):
        """The text that the tokens make, with a gap for whatever a run fills in."""
        for wrapper in (["JoinPieces", "("], ["std", "::", "string", "("]):
            if tokens[:len(wrapper)] == wrapper:
                tokens = tokens[len(wrapper):-1]
        if tokens[-4:] == [".", "c_str", "(", ")"]:
            tokens = tokens[1:-5] if tokens[0] == "(" else tokens[:-4]
        if found := re.match(r"(\w+ \. )?Describe(File)?Failure \(", " ".join(tokens)):
            return f"{self.text(path, parts(tokens, found[0].count(' ') + 1)[0])} ({GAP})"
        if tokens[:1] == ["{"]:
            return "".join(self.text(path, part) for part in parts(tokens, 1) if part)
        pieces = parts(tokens + [")"], 0, "+")
        if len(pieces) > 1:
            return "".join(self.text(path, piece) for piece in pieces)
        if tokens and all(token.startswith('"') for token in tokens):
            return "".join(token[1:-1] for token in tokens).encode().decode("unicode_escape")
        if tokens[-2:] in ([".", "text"], [".", "code"]):
            tokens = tokens[:-2]
        if CONSTANT.fullmatch(" ".join(tokens)):
            file, value = self.look_up(path, tuple(tokens))
            if value:
                return self.text(file, value[-1])
        return GAP

    def failures(self):
        """All pairs of a code and its text, each with its file."""
        for path, source in self.files.items():
            tokens = source.tokens if REPORTS.search(source.text) else []
            for at, token in enumerate(tokens[:-3]):
                if not REPORTS.fullmatch(token):
                    continue
                start = at + 1
                if token == "Failure" and re.fullmatch(r"k\w+", tokens[start]):
                    start += 1
                if tokens[start:start + 4] == ["[", "]", "=", "{"]:
                    rows = [parts(row, 1) for row in parts(tokens, start + 4) if row[:1] == ["{"]]
                else:
                    rows = [parts(tokens, start + 1)] if tokens[start] in "({" else []
                for row in (row for row in rows if len(row) > 1):
                    text = re.sub(f"{GAP}+", GAP, self.text(path, value_of(row[1], tokens, at)))
                    for code in {self.code(path, choice) for choice in choices(row[0])}:
                        if code is None and tokens[at - 1] == "constexpr":
                            sys.exit(f"src/{path}: {__file__} finds no number for {row[0]}")
                        if code:
                            yield path, code, text


def section_of(path):
    owned = [(len(start), title) for title, starts in SECTIONS.items() for start in starts
             if path.startswith((start + "/", start + "."))]
    return max(owned)[1] if owned else sys.exit(f"{__file__} does not say whose src/{path} is")


def is_told(text, others):
    """Whether another text says the same and more, as one with a gap at its end does."""
    return text == "" or text != GAP and any(o != text and o.startswith(text.rstrip(GAP)) for o in others)


def tables(sources):
    """The sections of the page, each with the texts of its codes."""
    texts = {title: {} for title in SECTIONS}
    for path, code, text in sources.failures():
        if not path.startswith(UNUSED):
            texts[section_of(path)].setdefault(code, set()).add(text)
    for title, codes in texts.items():
        rows = []
        for code, found in sorted(codes.items(), key=lambda row: (row[0] < -1, row[0])):
            number = f"{code}" if code >= -1 else f"{code} (0x{code % 2**32:08X})"
            lines = sorted(t for t in found if not is_told(t, found)) or [GAP]
            rows.append((number, "<br>".join(map(escaped, lines))))
        yield title, rows


def escaped(text):
    text = text + GAP if text.endswith((" ", "(")) else text
    return re.sub(r"([|*<>\[\]\\])", r"\\\1", text.strip())


def warnings(root):
    """The numbers of findings with their comments."""
    text = (root / "edi/engine/validation/WarningCode.h").read_text()
    return re.findall(r"= (\d+), +// (.+)", text)


def page(root, handwritten):
    text = HEAD + "\n" + handwritten
    for title, rows in [("Warnings of EDI components", warnings(root)), *tables(Sources(root))]:
        text += f"\n## {title}\n\n| Code | Text |\n|---|---|\n"
        text += "".join(f"| {code} | {line} |\n" for code, line in rows)
    return text


def main():
    *options, root, target = sys.argv[1:]
    target = pathlib.Path(target)
    old = target.read_text() if target.exists() else f"{START}\n{END}\n"
    new = page(pathlib.Path(root), old[old.index(START):old.index(END) + len(END)] + "\n")
    if options == ["--check"]:
        sys.exit(f"{target} differs from the sources: run scripts/describe" if new != old else 0)
    if new != old:
        target.write_text(new)


if __name__ == "__main__":
    main()
