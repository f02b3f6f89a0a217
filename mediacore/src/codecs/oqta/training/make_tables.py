#!/usr/bin/env python3
"""Makes tables.cc. Needs numpy, ffmpeg, clang and the packages named in speech.py; takes ten minutes.

  make_tables.py WORK_FOLDER

Starts from formulas, then runs the encoder over speech, trains on what it does and starts again with the new tables,
since they change what it does. Seeds are fixed: the same encoder and speech give the same tables. Decoders in the field
hold them, so a change of the tables is a change of the format."""

import os
import subprocess
import sys
from concurrent.futures import ProcessPoolExecutor, ThreadPoolExecutor
from pathlib import Path

os.environ['OPENBLAS_NUM_THREADS'] = '1'  # sums in one order, so that the result can be made again

import numpy as np

import speech
import train
from model import LSF_STAGES, first_model
from write_tables import write_tables

CODEC = Path(__file__).resolve().parent.parent
TABLES = CODEC / 'tables.cc'
SOURCES = CODEC.parent.parent
ROUNDS = 3
# Rates in kHz and bit/s that the encoder is watched at.
OPERATING_POINTS = [(8, 8500), (8, 11000), (12, 13000), (16, 13000), (16, 16400), (16, 20000), (16, 25000)]


def build_collector(work, tables):
    sources = [str(p) for p in CODEC.glob('*.cc') if p != TABLES and not p.stem.endswith(('_test', '_fuzz'))]
    program = work / 'oqta_collect'
    subprocess.run(['clang++', '-std=c++20', '-O2', f'-I{SOURCES}', *sorted(sources), str(tables),
                    str(CODEC / 'training/collect.cc'), '-lspeex', '-o', str(program)], check=True)
    return program


def run_all(commands):
    with ThreadPoolExecutor(8) as pool:
        return list(pool.map(lambda c: subprocess.run([str(x) for x in c], check=True, stdout=subprocess.PIPE).stdout,
                             commands))


def read_rows(paths, width):
    return np.concatenate([np.fromfile(path, np.int32).reshape(-1, width) for path in paths])


def speakers_at(work, khz):
    return sorted((work / 'speech/train').glob(f'*.{khz}.s16'))


def collect(work, program):
    """Symbols by operating point, and targets of the codebooks."""
    runs = [(khz, rate, path, work / f'{path.stem}.{rate}') for khz, rate in OPERATING_POINTS
            for path in speakers_at(work, khz)]
    run_all([(program, 'frames', path, khz, rate, prefix) for khz, rate, path, prefix in runs])
    frames = {}
    targets = {name: [] for name in LSF_STAGES}
    ltp = []
    for khz in (8, 12, 16):
        order = 16 if khz == 16 else 10
        mine = [prefix for k, _, _, prefix in runs if k == khz]
        rows = read_rows([f'{prefix}.symbols' for prefix in mine], train.PULSES.start + 20 * khz)
        talking = rows[:, 0] > 50
        talking[::8] = True
        frames[khz] = rows[talking]
        nlsf = read_rows([f'{prefix}.nlsf' for prefix in mine], 2 * order + 1)
        targets[f'CB0_{order}'].append(nlsf[nlsf[:, 0] == 0, 1:])
        targets[f'CB1_{order}'].append(nlsf[nlsf[:, 0] == 1, 1:])
        ltp.append(read_rows([f'{prefix}.ltp' for prefix in mine], 30))
    for prefix in (prefix for _, _, _, prefix in runs):
        for kind in ('symbols', 'nlsf', 'ltp'):
            Path(f'{prefix}.{kind}').unlink()
    return frames, {name: np.concatenate(rows).astype(float) for name, rows in targets.items()}, np.concatenate(ltp)


def measure_rates(work, program):
    """Bit rates at the steps of the quality scale, as the mean of all speakers."""
    rates = {}
    for name, khz in (('NB', 8), ('MB', 12), ('WB', 16)):
        printed = run_all([(program, 'rates', path, khz) for path in speakers_at(work, khz)])
        steps = np.mean([[float(line) for line in text.split()] for text in printed], 0)
        rates[name] = np.concatenate([[0], steps[1:]])
    rates['SWB'] = rates['WB'] * 1.3
    return rates


def install(tables):
    """In one step, so that the codec compiles at every moment."""
    fresh = TABLES.with_suffix('.new')
    with open(tables) as source, open(fresh, 'w') as target:
        subprocess.run(['clang-format', f'--assume-filename={TABLES}'], check=True, stdin=source, stdout=target)
    fresh.replace(TABLES)


def main():
    work = Path(sys.argv[1]).resolve()
    work.mkdir(parents=True, exist_ok=True)
    tables = work / 'tables.cc'
    speech.prepare(work / 'speech')
    model = first_model()

    def save():
        write_tables(model, tables)
        return build_collector(work, tables)

    program = save()
    run_all([(program, 'highband', path, path.with_suffix('')) for path in speakers_at(work, 32)])
    highband = read_rows(sorted((work / 'speech/train').glob('*.highband')), 8)
    model['highband'] = train.train_highband(highband)

    for round_ in range(ROUNDS):
        print(f'round {round_ + 1}', flush=True)
        frames, targets, ltp = collect(work, program)
        if round_ + 1 < ROUNDS:  # the last round only counts
            with ProcessPoolExecutor(5) as pool:
                trained = {name: pool.submit(train.train_codebook, name, rows) for name, rows in targets.items()}
                model['LTP'], model['LTP_middle_RD'] = pool.submit(train.train_ltp, ltp).result()
                model.update({name: result.result() for name, result in trained.items()})
            fresh = {name: [s['counts'] for s in model[name]['stages']] for name in LSF_STAGES}
            fresh_ltp = [codebook['counts'] for codebook in model['LTP']]
        train.count_symbols(model, frames)
        train.count_pulses(model, frames)
        if round_ + 1 < ROUNDS:  # the frames were coded with the old codebooks
            for name, counts in fresh.items():
                for stage, count in zip(model[name]['stages'], counts):
                    stage['counts'] = count
            for codebook, count in zip(model['LTP'], fresh_ltp):
                codebook['counts'] = count
        program = save()
    model['rates'] = measure_rates(work, program)
    print({name: np.round(rates).astype(int).tolist() for name, rates in model['rates'].items()})
    write_tables(model, tables)
    install(tables)


if __name__ == '__main__':
    main()
