"""Holds the documents against the tree: the keys of docs/parameters.md, and the files that the others name."""
import pathlib
import re
import sys

TREE = pathlib.Path(__file__).resolve().parents[2]
KEY = r"(?:rtc|che)\.[\w.]+"

# Where keys are defined, and how they stand there.
KEY_TABLES = [
    ("rtcsdk/src/context/rtc_parameters.h", rf'"({KEY}\w)"'),
    ("rtcsdk/src/context/call_context.cc", rf'(?:\{{(?:\w+\()?|name == )"({KEY})"'),
    ("mediacore/src/chat_engine/chat_engine_parameter_helper.cc", rf'"({KEY}\w)"'),
    ("mediacore/src/chat_engine/parameter_queries.cc", rf'"({KEY})"'),
]

DOCUMENTS = ["README.md", "docs/architecture.md", "docs/network.md", "docs/parameters.md"]
ROOTS = ["", "rtcsdk/include", "rtcsdk/src", "mediacore/include", "mediacore/src", "mediacore/src/modules"]


def read(path):
    return (TREE / path).read_text(encoding="utf-8")


def key_faults():
    defined = {key for path, pattern in KEY_TABLES for key in re.findall(pattern, read(path))}
    documented = set(re.findall(rf"`({KEY})`", read("docs/parameters.md")))
    yield from (f"docs/parameters.md lacks {key}" for key in sorted(defined - documented))
    yield from (f"docs/parameters.md has the unknown {key}" for key in sorted(documented - defined))


def path_faults(document):
    for path in re.findall(r"`(\w+/[\w./]*)`", read(document)):
        is_made = path.startswith("build/")
        if not is_made and not any((TREE / root / path).exists() for root in ROOTS):
            yield f"{document} names the missing {path}"
    for link in re.findall(r"\]\(([\w./]+)\)", read(document)):
        if not ((TREE / document).parent / link).exists():
            yield f"{document} links the missing {link}"


faults = [*key_faults(), *(fault for document in DOCUMENTS for fault in path_faults(document))]
sys.exit("\n".join(faults) or None)
