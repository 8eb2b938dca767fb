"""Searches a folder with Python's own tools: asked and answered as JSON."""

import glob
import json
import os
import re
import sys

SKIPPED = {".venv", "node_modules", ".git", "__pycache__"}


def is_file_inside(root, path):
    return os.path.isfile(path) and os.path.realpath(path).startswith(root + os.sep)


def files(root):
    for folder, folders, names in os.walk(root):
        folders[:] = sorted(name for name in folders if name not in SKIPPED)
        for name in sorted(names):
            path = os.path.join(folder, name)
            if is_file_inside(root, path):
                yield os.path.relpath(path, root), path


def text_of(path):
    with open(path, encoding="utf-8", errors="replace") as file:
        return file.read()


def spans(pattern, text):
    at = 0
    while at <= len(text) and (match := pattern.search(text, at)):
        yield match.span()
        at = match.end() if match.end() > match.start() else match.end() + 1


def grep_lines(pattern, text):
    for number, line in enumerate(text.split("\n"), 1):
        is_last = number == text.count("\n") + 1
        if is_last and line == "":
            return
        if pattern.search(line if is_last else line + "\n"):
            yield number, number


def grep_text(pattern, text):
    shown = 0
    for start, end in spans(pattern, text):
        if start == len(text) and (text == "" or text.endswith("\n")):
            continue
        first = text.count("\n", 0, start) + 1
        last = text.count("\n", 0, max(start, end - 1)) + 1
        if last > shown:
            yield first, last
            shown = last


def grep(tree, source, multiline):
    try:
        pattern = re.compile(source)
    except re.error:
        return None
    lines = grep_text if multiline else grep_lines
    return [[path, *found] for path, text in tree for found in lines(pattern, text)]


def glob_files(root, pattern):
    found = glob.glob(pattern, root_dir=root, recursive=True)
    return sorted({path for path in found if is_file_inside(root, os.path.join(root, path))})


asked = json.load(sys.stdin)
root = os.path.realpath(asked["root"])
tree = [(path, text_of(file)) for path, file in files(root)]
json.dump(
    {
        "grep": [grep(tree, pattern, multiline) for pattern, multiline in asked["grep"]],
        "glob": [glob_files(root, pattern) for pattern in asked["glob"]],
    },
    sys.stdout,
)
