#!/usr/bin/env python3
"""Writes NAME.outline beside each document NAME.xml: what xmllint finds in it.

One element a line, {URI}name, its attributes by name, its own text; white space is left out.
"""
import pathlib
import subprocess
import sys
import xml.etree.ElementTree as ElementTree


def bare(text):
    return "".join((text or "").split(" ")).translate({9: None, 10: None, 13: None})


def line(element):
    name = element.tag if element.tag.startswith("{") else "{}" + element.tag
    pairs = ["%s=%s" % (key.rpartition("}")[2], bare(value)) for key, value in element.items()]
    texts = [element.text] + [child.tail for child in element]
    return name + "".join(" " + pair for pair in sorted(pairs)) + " : " + "".join(map(bare, texts))


for path in map(pathlib.Path, sys.argv[1:]):
    command = ["xmllint", "--nonet", "--noent", "--nocdata", "--dropdtd", "--encode", "UTF-8", path]
    result = subprocess.run(command, stdout=subprocess.PIPE, stderr=subprocess.DEVNULL, check=False)
    if result.returncode == 0:
        outline = "\n".join(map(line, ElementTree.fromstring(result.stdout).iter())) + "\n"
        path.with_suffix(".outline").write_text(outline, encoding="utf-8")
