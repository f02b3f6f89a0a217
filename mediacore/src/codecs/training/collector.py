"""Builds a codec's collector with the tables of a model, and runs it over the speech."""

import io
import subprocess
from concurrent.futures import ThreadPoolExecutor

import numpy as np

import speech


def configure(root, work):
    """A build of its own, in which no product is fused with a sum, whatever the processor can do."""
    subprocess.run(['cmake', '--preset', 'release', '-B', work / 'build', f'-DRTC_TABLES_DIR={work}',
                    '-DCMAKE_CXX_FLAGS=-ffp-contract=off', '-DCMAKE_SUPPRESS_REGENERATION=ON'],
                   cwd=root, check=True, stdout=subprocess.DEVNULL)


def parse_rows(output):
    stream = io.BytesIO(output)
    tables = {}
    while header := stream.readline():
        name, rows, width = header.decode().split()
        tables[name] = np.frombuffer(stream.read(4 * int(rows) * int(width)), np.int32).reshape(int(rows), -1)
    return tables


def build(work, target, jobs):
    """The path of the program."""
    result = subprocess.run(['cmake', '--build', work / 'build', '--target', target, f'-j{jobs}'],
                            stdout=subprocess.PIPE, text=True, check=False)
    if result.returncode != 0:
        raise RuntimeError(result.stdout)
    return next((work / 'build').rglob(target))


class Collector:
    def __init__(self, codec, write, work, jobs):
        self.target = f'{codec}_collect'
        self.tables = work / codec / 'tables.cc'
        self.write = write
        self.work = work
        self.jobs = jobs

    def run(self, model, khz, *settings):
        """The rows of all speakers at that sampling rate, one speaker after the other, by name."""
        program = self._build(model)

        def watch(path):
            with open(path, 'rb') as samples:
                return parse_rows(subprocess.run([program, *map(str, settings)], stdin=samples, check=True,
                                                 stdout=subprocess.PIPE).stdout)

        with ThreadPoolExecutor(self.jobs) as pool:
            results = list(pool.map(watch, speech.training_files(self.work / 'speech', khz)))
        names = sorted({name for result in results for name in result})
        return {name: np.concatenate([result[name] for result in results if name in result]) for name in names}

    def _build(self, model):
        text = self.write(model).text()
        if not self.tables.exists() or self.tables.read_text() != text:
            self.tables.write_text(text)
        return build(self.work, self.target, self.jobs)
