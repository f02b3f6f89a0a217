"""Makes the codecs' tables again and compares them with the committed ones. See README.md."""

import argparse
import os
import re
import subprocess
import sys
import time
from itertools import zip_longest
from pathlib import Path

# Both libraries choose their routines for the processor when a process starts, and some round differently.
PLAIN_PROCESSOR = {
    'GLIBC_TUNABLES': 'glibc.cpu.hwcaps=-AVX,-AVX2,-AVX512F,-FMA,-FMA4',
    'NPY_DISABLE_CPU_FEATURES': 'AVX F16C FMA3 AVX2 AVX512F AVX512CD AVX512_SKX AVX512_CLX AVX512_CNL AVX512_ICL',
    'PYTHONDONTWRITEBYTECODE': '1',
}
if not PLAIN_PROCESSOR.items() <= os.environ.items():
    os.execve(sys.executable, [sys.executable, '-W', 'ignore:During parsing environment', *sys.argv],
              os.environ | PLAIN_PROCESSOR)

import importlib
from concurrent.futures import ProcessPoolExecutor

import collector
import speech

CODECS = Path(__file__).resolve().parent.parent
ROOT = CODECS.parents[2]
RECIPES = {path.relative_to(CODECS).parts[0]: path for path in sorted(CODECS.rglob('training/recipe.py'))}
# The bandwidth extension's networks: no codec, and written by a program instead of a recipe.
BWE = 'bwe'
BWE_WEIGHTS = ROOT / 'mediacore/src/modules/audio_coding/bandwidth_extension/bwe_weights.cc'


def committed_file(codec):
    return BWE_WEIGHTS if codec == BWE else RECIPES[codec].parent.parent / 'tables.cc'


def make(codec, speech_hash, options):
    """The text of the codec's tables.cc. Runs in a process of its own, as all recipes have the same name."""
    sys.path.insert(0, str(RECIPES[codec].parent))
    recipe = importlib.import_module('recipe')
    model = recipe.start()
    if not options.start:
        recipe.train(model, collector.Collector(codec, recipe.write, options.work, options.jobs))
    text = ('// Written by `make tables` from training/recipe.py: change that, not this file.\n'
            f'// Speech: {speech_hash}\n{recipe.write(model).text()}')
    return subprocess.run(['clang-format', f'--assume-filename={committed_file(codec)}'], input=text, text=True,
                          check=True, stdout=subprocess.PIPE).stdout


def make_bwe(options):
    program = collector.build(options.work, 'train_bwe', options.jobs)
    return subprocess.run([program], input=speech.whole_clips(), check=True, stdout=subprocess.PIPE).stdout.decode()


def first_difference(made, committed):
    if made.splitlines()[:2] != committed.splitlines()[:2]:
        return 'the speech differs: a package or speech.py has changed'
    for ours, theirs in zip_longest(made.split(';'), committed.split(';'), fillvalue=''):
        if ours != theirs:
            name = re.search(r'(\w+)(\[\d*\])* =', ours + theirs)
            return f'{name[1] if name else "the end of the file"} differs'
    return None


def parse_options():
    parser = argparse.ArgumentParser(description=__doc__)
    parser.add_argument('codecs', nargs='*', help=', '.join([*RECIPES, BWE]))
    parser.add_argument('--write', action='store_true', help='replace the committed files')
    parser.add_argument('--start', action='store_true', help='replace them by untrained tables')
    parser.add_argument('--jobs', type=int, default=os.cpu_count())
    parser.add_argument('--work', type=lambda path: Path(path).resolve(), default=ROOT / 'build/tables')
    return parser.parse_args()


def main():
    options = parse_options()
    speech_hash = 'none'
    if not options.start:
        speech_hash = speech.prepare(options.work / 'speech', options.jobs)
        collector.configure(ROOT, options.work)
    all_same = True
    for codec in options.codecs or [*RECIPES, *([] if options.start else [BWE])]:
        began = time.monotonic()
        (options.work / codec).mkdir(parents=True, exist_ok=True)
        if codec == BWE:
            made = make_bwe(options)
        else:
            with ProcessPoolExecutor(1) as process:
                made = process.submit(make, codec, speech_hash, options).result()
        (options.work / codec / 'tables.cc').write_text(made)
        if options.write or options.start:
            committed_file(codec).write_text(made)
            verdict = 'written'
        else:
            verdict = first_difference(made, committed_file(codec).read_text())
            all_same &= verdict is None
        print(f'{codec}: {verdict or "the same"} ({time.monotonic() - began:.0f} s)', flush=True)
    return 0 if all_same else 1


if __name__ == '__main__':
    sys.exit(main())
