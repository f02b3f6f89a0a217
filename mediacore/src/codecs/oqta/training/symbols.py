"""Learns the probability tables by counting what the encoder did code."""

import numpy as np

from linear import product
from model import LSF_STAGES, LTP_SIZES, MAX_PULSES, PULSE_LIMITS, RATE_LEVELS, allowed_splits
from probabilities import code_lengths, count

COLUMNS = {}
_place = 0
for _name, _width in (('speech', 1), ('type_offset', 1), ('gains', 4), ('nlsf', 10), ('interpolation', 1), ('lag', 1),
                      ('contour', 1), ('periodicity', 1), ('ltp', 4), ('ltp_scale', 1), ('voice_active', 1)):
    COLUMNS[_name] = slice(_place, _place + _width)
    _place += _width
PULSES = slice(_place, None)


def count_symbols(model, frames):
    """`frames`: rows of symbols by rate in kHz, frames without speech thinned out."""
    counts = model['counts']
    everything = np.concatenate([rows[:, :PULSES.start] for rows in frames.values()])
    columns = {name: everything[:, place] for name, place in COLUMNS.items()}
    type_offset = columns['type_offset'][:, 0]
    voiced = type_offset < 2
    counts['type_offset'] = count(type_offset, 4)
    joint = np.zeros((4, 4))
    np.add.at(joint, (type_offset[:-1], type_offset[1:]), 1)
    counts['type_offset_joint'] = joint
    # A few neighbours of each gain seen: levels vary more in calls than in the recordings.
    smooth = np.array([1, 2, 3, 4, 3, 2, 1]) / 16
    for kind, mine in enumerate((voiced, ~voiced)):
        counts['gain'][kind] = np.convolve(count(columns['gains'][mine, 0], 64), smooth, 'same') + mine.sum() / 1000
    counts['delta_gain'] = count(columns['gains'][:, 1:], 45)
    counts['NLSF_interpolation_factor'] = count(columns['interpolation'], 5)
    counts['LTP_per_index'] = count(columns['periodicity'][voiced], 3)
    counts['LTPscale'] = count(columns['ltp_scale'][voiced], 3) + voiced.sum() * np.array([0, 0.03, 0.03])
    counts['vadflag'] = count(columns['voice_active'], 2)
    counts['FrameTermination'] = np.array([90.0, 6, 3, 1])
    counts['SamplingRates'] = np.array([3.0, 1, 5, 1])
    for i in range(3):
        mine = voiced & (columns['periodicity'][:, 0] == i)
        model['LTP'][i]['counts'] = count(columns['ltp'][mine], LTP_SIZES[i])

    octaves = []
    for khz, rows in frames.items():
        mine = rows[rows[:, COLUMNS['type_offset']][:, 0] < 2]
        octaves.append((mine[:, COLUMNS['lag']][:, 0] + 0.5) / khz + 2)
    # Lags as times, so that all rates learn from all speakers.
    octaves = np.concatenate(octaves)
    for name, khz in (('NB', 8), ('MB', 12), ('WB', 16), ('SWB', 24)):
        lags = ((np.add.outer(octaves, np.linspace(-0.4, 0.4, 9)) - 2) * khz).astype(int)
        counts[f'pitch_lag_{name}'] = count(np.clip(lags, 0, 16 * khz), 16 * khz + 1) / 9
    narrow = [rows for khz, rows in frames.items() if khz == 8]
    wide = [rows for khz, rows in frames.items() if khz > 8]
    for name, group, size in (('pitch_contour_NB', narrow, 11), ('pitch_contour', wide, 34)):
        rows = np.concatenate([r[:, :PULSES.start] for r in group])
        counts[name] = count(rows[rows[:, COLUMNS['type_offset']][:, 0] < 2][:, COLUMNS['contour']], size)
    for name in LSF_STAGES:
        group = [rows[:, :PULSES.start] for khz, rows in frames.items() if (khz <= 12) == (name[-2:] == '10')]
        rows = np.concatenate(group)
        mine = rows[(rows[:, COLUMNS['type_offset']][:, 0] < 2) == (name[:3] == 'CB0')]
        for s, stage in enumerate(model[name]['stages']):
            stage['counts'] = count(mine[:, COLUMNS['nlsf']][:, s], len(stage['counts']))


def shift_blocks(magnitudes):
    """Halves blocks of 16 until their sums keep the limits; returns them and how often."""
    shifts = np.zeros(len(magnitudes), int)
    while True:
        too_large = np.zeros(len(magnitudes), bool)
        sums = magnitudes
        for limit in PULSE_LIMITS:
            sums = sums.reshape(len(sums), -1, 2).sum(2)
            too_large |= (sums > limit).any(1)
        if not too_large.any():
            return magnitudes, shifts
        magnitudes = np.where(too_large[:, None], magnitudes >> 1, magnitudes)
        shifts += too_large


def count_pulses(model, frames):
    counts = model['counts']
    pulses = np.concatenate([rows[:, PULSES].reshape(-1, 16) for rows in frames.values()])
    owners = np.concatenate([np.full(len(rows) * (rows.shape[1] - PULSES.start) // 16, 0) for rows in frames.values()])
    types = []
    first = 0
    place = 0
    for rows in frames.values():
        blocks = (rows.shape[1] - PULSES.start) // 16
        owners[place:place + len(rows) * blocks] = first + np.repeat(np.arange(len(rows)), blocks)
        types.append(rows[:, COLUMNS['type_offset']][:, 0])
        first += len(rows)
        place += len(rows) * blocks
    types = np.concatenate(types)
    magnitudes, shifts = shift_blocks(np.abs(pulses))

    sums = magnitudes.sum(1)
    symbols = np.where(shifts > 0, MAX_PULSES + 1, sums)
    histograms = np.zeros((len(types), MAX_PULSES + 2))
    histograms += count(owners * (MAX_PULSES + 2) + symbols, histograms.size).reshape(histograms.shape)
    voiced = types < 2
    # Levels that split the frames by how many pulses they have, then by which table codes them best.
    mean = histograms @ np.arange(MAX_PULSES + 2) / histograms.sum(1)
    level = np.digitize(mean, np.quantile(mean, np.linspace(0, 1, RATE_LEVELS + 1)[1:-1]))
    for _ in range(20):
        bits = np.zeros((len(types), RATE_LEVELS))
        for r in range(RATE_LEVELS):
            seen = histograms[level == r].sum(0) + 0.01 * histograms.sum(0) / RATE_LEVELS
            counts['pulses_per_block'][r] = seen
            bits[:, r] = product(histograms, code_lengths(seen))
            for kind, mine in enumerate((voiced, ~voiced)):
                counts['rate_levels'][kind][r] = (level[mine] == r).sum() + 1
        for kind, mine in enumerate((voiced, ~voiced)):
            bits[mine] += code_lengths(counts['rate_levels'][kind])
        level = bits.argmin(1)
    # After an escape: further ones, then the sum that is left.
    escaped = shifts > 0
    counts['pulses_per_block'][RATE_LEVELS] = count(sums[escaped], MAX_PULSES + 2) + 0.1
    counts['pulses_per_block'][RATE_LEVELS][MAX_PULSES + 1] += np.maximum(shifts - 1, 0).sum()

    sums = magnitudes
    for table, limit in enumerate(PULSE_LIMITS):
        left = sums.reshape(len(sums), -1, 2)[:, :, 0].ravel()
        total = sums.reshape(len(sums), -1, 2).sum(2)
        for n in range(1, limit + 1):
            seen = count(left[total.ravel() == n], n + 1)
            seen = seen + seen[::-1]  # both halves are alike
            model['shell'][table][n - 1] = np.where(allowed_splits(table, n), seen + 0.2, 0)
        sums = total
    hidden = np.abs(pulses)[escaped]
    ones = sum(((hidden >> bit) & 1)[shifts[escaped] > bit].sum() for bit in range(6))
    total = 16 * shifts.sum()
    counts['lsb'] = np.array([max(total - ones, 1), max(ones, 1)], float)
    row = RATE_LEVELS * types[owners] + level[owners]
    for s, wanted in enumerate((-1, 1)):
        signs = np.bincount(row, (np.sign(pulses) == wanted).sum(1), minlength=4 * RATE_LEVELS)
        model['signs'][:, s] = signs + 200
