"""What a host may be told when a call fails, as the sources have it: each code with its texts.

    constexpr Failure kNotConnected{1117, "Action impossible while not connected."};
    return ReportFailure(kCannotOpen, {"Can not open file: ", path});
    int Fail(std::string_view text) { return ReportFailure(kBadSchema, text); }  // and its callers

Whatever takes a `code` and a `text` reports a failure, whether it is a function or a record."""
import functools
import re
import sys
import typing

# Functions and records with a code and a text, as they are declared.
REPORTER = re.compile(r"\b(\w+)\(((?:[^(){};]|\{\})*\bint \w*[cC]ode,(?:[^(){};]|\{\})*[tT]ext\b)")
RECORD = re.compile(r"\bstruct (\w+) \{\s*int code\b[^{}]*\btext\b")
CONSTANT = re.compile(r"(\w+ :: )*k[A-Z]\w*")
TOKEN = re.compile(r"""//[^\n]*|/\*.*?\*/|"(?:\\.|[^"\\\n])*"|'(?:\\.|[^'\\\n])+'|[A-Za-z_]\w*"""
                   r"""|\d[\w'.]*|::|->|\S""", re.S)
OPEN, CLOSE = "({[", ")}]"
GAP = "…"
MOST_TEXTS = 20  # of one report; more are a gap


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
    if tokens[:1] == ["("] and len(parts(tokens, 1, "")[0]) == len(tokens) - 2:
        tokens = tokens[1:-1]
    condition, *rest = parts(tokens + [")"], 0, "?")
    if not rest:
        return [tokens]
    branches = parts(tokens[len(condition) + 1:] + [")"], 0, ":")
    return [choice for branch in branches for choice in choices(branch)]


class Function(typing.NamedTuple):
    name: str
    parameters: list
    start: int  # of the body
    end: int


class Place(typing.NamedTuple):
    """Where an expression stands, and what the parameters of its function are there: each the place
    and the tokens of an argument."""
    path: str
    at: int
    arguments: dict = {}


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

    @functools.cached_property
    def words(self):
        return set(self.tokens)

    def is_call(self, at):
        """Whether the name that stands there is no declaration."""
        while self.tokens[at - 1] == "::":
            at -= 2
        return self.tokens[at - 1] in ("return", "else") or not self.tokens[at - 1].isidentifier()

    def arguments(self, at):
        """Those of the call or the record whose name stands there, if it is one."""
        return parts(self.tokens, at + 2) if self.tokens[at + 1:at + 2] in (["("], ["{"]) else []

    @functools.cached_property
    def functions(self):
        """Those with a body in this file."""
        found = []
        for at, name in enumerate(self.tokens[:-1]):
            if self.tokens[at + 1] != "(" or not re.match(r"[A-Z]\w+$", name):
                continue
            parameters = self.arguments(at)
            start = at + 2 + sum(map(len, parameters)) + len(parameters)
            while self.tokens[start:start + 1] in (["const"], ["override"], ["noexcept"]):
                start += 1
            if self.tokens[start:start + 1] == ["{"]:
                names = [(p[:p.index("=")] if "=" in p else p)[-1:] for p in parameters]
                length = sum(map(len, body := parts(self.tokens, start + 1, ""))) + len(body)
                found.append(Function(name, sum(names, []), start, start + length))
        return found

    def function_at(self, at):
        return next((f for f in self.functions if f.start < at < f.end), Function("", [], 0, 0))

    def constant(self, name):
        """What a constant is made of; None if it does not stand here."""
        if not re.search(rf"\b{name}(\[\])? ?[={{]", self.text):
            return None
        for at in (i for i, token in enumerate(self.tokens) if token == name):
            value = at + 1 + 2 * (self.tokens[at + 1:at + 3] == ["[", "]"])
            if self.tokens[at - 1] == "Failure":
                value += self.tokens[value:value + 2] == ["=", "{"]
                if self.tokens[value] == "{":
                    return parts(self.tokens, value + 1)
            if self.tokens[value] == "=":
                return parts(self.tokens, value + 1, ends=";" + CLOSE)[:1]
        return None

    def local(self, name, at):
        """What a local variable was made of before that place."""
        grows = False
        for start in range(at, self.function_at(at).start, -1):
            if self.tokens[start] == name and self.tokens[start + 1] == "=":
                made = parts(self.tokens, start + 2, "", ends=";" + CLOSE)[0]
                return start, made + ["+", f'"{GAP}"'] * grows
            grows |= self.tokens[start:start + 3] in ([name, ".", "append"], [name, "+", "="])
        return None


class Sources:
    def __init__(self, root):
        self.files = {file.relative_to(root).as_posix(): Source(file)
                      for file in sorted(root.rglob("*.*")) if file.suffix in (".h", ".cpp")}
        self.reporters = {}  # the places of code and text among the parameters
        self.records = set()
        for source in self.files.values():
            self.records |= set(RECORD.findall(source.text))
            for name, parameters in REPORTER.findall(source.text):
                code = parameters[:re.search(r"int \w*[cC]ode,", parameters).start()].count(",")
                self.reporters.setdefault(name, set()).add((code, parameters.count(",")))

    @functools.lru_cache(maxsize=None)
    def visible_from(self, path):
        """The file and all that it includes, the nearest first."""
        seen = [path]
        for file in seen:
            seen += [i for i in self.files[file].includes if i in self.files and i not in seen]
        return seen

    @functools.lru_cache(maxsize=None)
    def look_up(self, path, name):
        """Where a constant stands, and what it is made of."""
        *scope, name = [token for token in name if token != "::"]
        for file in self.visible_from(path):
            if set(scope) <= self.files[file].scopes and (value := self.files[file].constant(name)):
                return file, value
        return path, None

    def variable(self, place, name):
        """Where and of what a parameter or a local variable was made."""
        if found := self.files[place.path].local(name, place.at):
            return place._replace(at=found[0]), found[1]
        return place.arguments.get(name)

    def callers(self, path, function):
        """The places that call a function, with their arguments."""
        header = next((file for file in [path, *self.files[path].includes[:1]] if file in self.files
                       and file.endswith(".h") and function.name in self.files[file].words), path)
        for caller, source in self.files.items():
            if function.name in source.words and header in self.visible_from(caller):
                for at, token in enumerate(source.tokens):
                    if token == function.name and source.is_call(at):
                        given = source.arguments(at)
                        yield Place(caller, at), dict(zip(function.parameters, given))

    def in_each_call(self, place, tokens, depth=4):
        """The place with the arguments of each caller, if the tokens depend on them."""
        source = self.files[place.path]
        function = source.function_at(place.at)
        made = [source.local(token, place.at) for token in tokens if token.islower()]
        needed = {*tokens, *(token for value in made if value for token in value[1])}
        calls = [] if depth == 0 or needed.isdisjoint(function.parameters) else [
            place._replace(arguments={name: (outer, value) for name, value in given.items()})
            for caller, given in self.callers(place.path, function)
            for outer in self.in_each_call(caller, sum(given.values(), []), depth - 1)]
        return calls or [place]

    def code(self, place, tokens):
        """The number that the tokens stand for; None if only a run can tell."""
        if tokens[:5] == ["static_cast", "<", "int", ">", "("]:
            tokens = tokens[5:-1]
        if tokens[-2:] == [".", "code"]:
            tokens = tokens[:-2]
        digits = "".join(tokens).replace("'", "")
        if re.fullmatch(r"-?([1-9]\d*|0|0x[\dA-Fa-f]+)", digits):
            number = int(digits, 0)
            return number - 2**32 if number >= 2**31 else number
        if CONSTANT.fullmatch(" ".join(tokens)):
            file, value = self.look_up(place.path, tuple(tokens))
            return self.code(Place(file, 0), value[0]) if value else None
        if len(tokens) == 1 and (made := place.arguments.get(tokens[0])):
            return self.code(*made)
        return None

    def texts(self, place, tokens):
        """The texts that the tokens may make, with a gap for whatever a run fills in."""
        found = set().union(*(self.one_text(place, choice) for choice in choices(tokens)))
        return found if len(found) <= MOST_TEXTS else {GAP}

    def joined(self, place, pieces):
        """What the pieces make together. A host knows a text by its beginning: behind that,
        what only some callers or cases add is a gap."""
        texts = {""}
        for piece in pieces:
            ends = self.texts(place, piece)
            if texts != {""} and (piece[0] in place.arguments or len(ends) > 1 and "" in ends):
                ends = {GAP}
            texts = {start + end for start in texts for end in ends}
        return texts if len(texts) <= MOST_TEXTS else {GAP}

    def one_text(self, place, tokens):
        built, *appended = parts(tokens + [")"], 0, ".")
        if appended and all(piece[:2] == ["append", "("] for piece in appended):
            return self.joined(place, [built, *(piece[2:-1] for piece in appended)])
        if re.match(r"(JoinPieces|std :: (string|move)) \( .* \)$", " ".join(tokens)):
            tokens = tokens[tokens.index("(") + 1:-1]
        if tokens[-4:] == [".", "c_str", "(", ")"]:
            tokens = tokens[1:-5] if tokens[0] == "(" else tokens[:-4]
        if found := re.match(r"(\w+ \. )?Describe(File)?Failure \(", " ".join(tokens)):
            return self.joined(place, [parts(tokens, found[0].count(" ") + 1)[0], [f'" ({GAP})"']])
        if tokens[:2] == ["FormatText", "("]:
            formats = self.texts(place, parts(tokens, 2)[0])
            return {re.sub(r"%[-.\d]*[lz]*[a-z]", GAP, text) for text in formats}
        if tokens[:1] == ["{"]:
            return self.joined(place, [part for part in parts(tokens, 1) if part])
        pieces = parts(tokens + [")"], 0, "+")
        if len(pieces) > 1:
            return self.joined(place, pieces)
        if tokens and all(token.startswith('"') for token in tokens):
            return {"".join(t[1:-1] for t in tokens).encode("latin-1", "backslashreplace")
                    .decode("unicode_escape")}
        if tokens[-2:] in ([".", "text"], [".", "code"]):
            tokens = tokens[:-2]
        if CONSTANT.fullmatch(" ".join(tokens)):
            file, value = self.look_up(place.path, tuple(tokens))
            if value:
                return self.texts(Place(file, 0), value[-1])
        if len(tokens) == 1 and (made := self.variable(place, tokens[0])):
            return self.texts(*made)
        row = None
        if tokens[1:2] == ["("]:
            row = self.row(tokens[0], self.code(place, parts(tokens, 2)[0]))
        return self.texts(*row) if row else {GAP}

    @functools.lru_cache(maxsize=None)
    def row(self, function, code):
        """The text of a code in the table from which a function takes it."""
        tables = {table for path, source in self.files.items() if function in source.words
                  and any(f.name == function for f in source.functions)
                  for table in self.visible_from(path)}
        return next(((place, text) for place, number, text in self.written if code is not None
                     and place.path in tables and self.code(place, number) == code), None)

    @functools.cached_property
    def written(self):
        return list(self.reports())

    def reports(self):
        """The places of all pairs of a code and a text, each with the tokens of both."""
        for path, source in self.files.items():
            for at, token in enumerate(source.tokens[:-3]):
                start = at + 1
                if token in self.records:
                    start += source.tokens[start + 1] in ("[", "=", "{")  # behind its name
                    start += source.tokens[start:start + 2] == ["=", "{"]
                    if source.tokens[start:start + 4] == ["[", "]", "=", "{"]:
                        rows = parts(source.tokens, start + 4)
                        rows = [parts(row, 1) for row in rows if row[:1] == ["{"]]
                    else:
                        rows = [source.arguments(start - 1)]
                    yield from ((Place(path, at), *row[:2]) for row in rows if len(row) > 1)
                elif token in self.reporters:
                    given = source.arguments(at)
                    for code, text in self.reporters[token]:
                        if text < len(given):
                            yield Place(path, at), given[code], given[text]

    def failures(self):
        """All pairs of a code and its text, each with the file that reports it and the name of the
        code in words. The code is None where only a run can tell."""
        for written, code, text in self.written:
            source = self.files[written.path]
            function = source.function_at(written.at)
            passes = function.name in self.reporters and code in [[p] for p in function.parameters]
            made = code[0].islower() and f"{code[0]} . text" in " ".join(text)
            if passes or made:
                continue  # the callers, or whoever has made the record, report as well
            for place in self.in_each_call(written, code + text):
                origin = place
                while origin.arguments and not re.search(r"\w", "".join(self.texts(written, text))):
                    origin = next(iter(origin.arguments.values()))[0]
                for choice in choices(code):
                    at, made = place, choice
                    while len(made) == 1 and made[0] in at.arguments:
                        at, made = at.arguments[made[0]]
                    name = next((token[1:] for token in made if re.match("k[A-Z]", token)), "")
                    words = re.sub(r"(?<!^)([A-Z])", r" \1", name).capitalize()
                    number = self.code(place, choice)
                    if number is None and source.tokens[written.at - 1] == "constexpr":
                        sys.exit(f"src/{place.path}: no number for {choice}")
                    if number != 0:
                        for line in self.texts(place, text):
                            yield origin.path, number, re.sub(f"{GAP}+", GAP, line), words
