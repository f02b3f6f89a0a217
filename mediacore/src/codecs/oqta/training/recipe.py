"""Oqta's tables. Starts from formulas, runs the encoder over speech, trains on what it does and starts again with the
new tables, since they change what it does."""

import numpy as np

import codebooks
import symbols
from linear import mean
from model import LSF_STAGES, first_model
from write_tables import SNR_Q1, write_tables

ROUNDS = 3
FRAMES, RATES, HIGH_BAND = range(3)  # the tasks of collect.cc
# By sampling rate in kHz, the bit rates that the encoder is watched at.
OPERATING_POINTS = {8: [8500, 11000], 12: [13000], 16: [13000, 16400, 20000, 25000]}

start = first_model
write = write_tables


def collect(model, collector):
    """Symbols by sampling rate, and the targets of the codebooks."""
    frames = {}
    targets = {name: [] for name in LSF_STAGES}
    ltp = []
    for khz, rates in OPERATING_POINTS.items():
        runs = [collector.run(model, khz, FRAMES, khz, rate) for rate in rates]
        rows, nlsf = (np.concatenate([run[name] for run in runs]) for name in ('symbols', 'nlsf'))
        talking = rows[:, 0] > 50
        talking[::8] = True
        frames[khz] = rows[talking]
        for kind in (0, 1):
            targets[f'CB{kind}_{16 if khz == 16 else 10}'].append(nlsf[nlsf[:, 0] == kind, 1:])
        ltp += [run['ltp'] for run in runs]
    return frames, {name: np.concatenate(rows).astype(float) for name, rows in targets.items()}, np.concatenate(ltp)


def measure_rates(model, collector):
    """Bit rates at the steps of the quality scale, as the mean of all speakers."""
    rates = {}
    for name, khz in (('NB', 8), ('MB', 12), ('WB', 16)):
        sizes, frames = collector.run(model, khz, RATES, khz)['rates'].T
        steps = mean((sizes * 8 * 50 / frames).reshape(-1, len(SNR_Q1)))
        rates[name] = np.concatenate([[0], steps[1:]])
    rates['SWB'] = rates['WB'] * 1.3
    return rates


def train(model, collector):
    model['highband'] = codebooks.train_highband(collector.run(model, 32, HIGH_BAND)['highband'])
    for rounds_left in reversed(range(ROUNDS)):
        frames, targets, ltp = collect(model, collector)
        symbols.count_symbols(model, frames)
        symbols.count_pulses(model, frames)
        if rounds_left > 0:  # new codebooks bring their own counts; the last round only counts
            model.update({name: codebooks.train_codebook(name, rows) for name, rows in targets.items()})
            model['LTP'], model['LTP_middle_RD'] = codebooks.train_ltp(ltp)
    model['rates'] = measure_rates(model, collector)
    # Only now, so that the format stays as it is: its counts and codebooks come from an encoder with all filters.
    model['bars_amplifiers'] = True
