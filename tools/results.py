#!/usr/bin/env python3
"""Writes the page of results from the sources.

    results.py [--check] SOURCES PAGE

With --check nothing is written, and the result is 1 while the page differs."""
import pathlib
import re
import sys

sys.dont_write_bytecode = True
from failures import GAP, Sources  # noqa: E402

# What a host works with when it meets the failures of a file; the longest match holds.
SECTIONS = {
    "Every component": ["component", "runtime", "platform", "crypto"],
    "EDI readers, writers and translators": ["edi", "components/edi"],
    "XML and JSON": ["xml", "json"],
    "Connections": ["net", "runtime/SocketSettings", "components/internet"],
    "TLS": ["net/tls"],
    "Logins by NTLM, Negotiate and Kerberos": ["auth"],
    "HTTP": ["http"],
    "AS2": ["as2", "components/as2"],
    "Signed, encrypted and compressed messages": ["mime"],
    "Certificates and keys": ["pki", "runtime/KeyErrors", "components/certmgr"],
    "SFTP": ["ssh", "components/sftp"],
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
START = "<!-- handwritten: scripts/describe keeps the text from here -->"
END = "<!-- handwritten: to here -->"
HEAD = """# Results

Written by `scripts/describe` from the sources, where each failure has its code and text. "…" stands
for what differs from case to case. Where it stands in place of the code, that is the number of the
cause, which has a row of its own. A text in italics is the name of a failure whose words come from
elsewhere, such as a certificate.
"""


def section_of(path):
    owned = [(len(start), title) for title, starts in SECTIONS.items() for start in starts
             if path.startswith((start + "/", start + "."))]
    return max(owned)[1] if owned else sys.exit(f"{__file__} does not say whose src/{path} is")


def is_told(text, others):
    """Whether another text says the same and more. What ends with a gap also stands for others."""
    return not text.endswith(GAP) and any(other != text and other.startswith(text)
                                          for other in others)


def tables(sources):
    """The sections of the page, each with the texts of its codes. Texts whose code only a run can
    tell come last."""
    texts, names = {title: {} for title in SECTIONS}, {}
    for path, code, text, name in sources.failures():
        if not path.startswith(UNUSED):
            texts[section_of(path)].setdefault(code, set()).add(text)
            if text == GAP:
                names[section_of(path), code] = name
    for title, codes in texts.items():
        last = codes.pop(None, set()) - set().union(*codes.values()) - {"", GAP, "OK"}
        rows = []
        for code, found in sorted(codes.items(), key=lambda row: (row[0] < -1, row[0])):
            number = f"{code}" if code >= -1 else f"{code} (0x{code % 2**32:08X})"
            rows.append((number, cell(found, names.get((title, code)))))
        yield title, rows + [(GAP, cell(last))] * bool(last)


def cell(texts, name=""):
    """The texts below each other. The name stands for one that comes from elsewhere."""
    texts = {re.sub(r"\s*\n", " ", text + GAP if text.endswith((" ", "(")) else text)
             for text in texts}
    lines = [re.sub(r"([|*<>\[\]\\])", r"\\\1", text.strip())
             for text in sorted(texts - {GAP}) if not is_told(text, texts)]
    return "<br>".join(lines + [f"*{name}*" if name else GAP] * (GAP in texts))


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
