"""Learns the model from what oqta_collect writes: codebooks by clustering what the encoder wanted to code, with the
encoder's own measure of error and bits; probability tables by counting what it did code."""

import numpy as np

from model import LSF_STAGES, LTP_SIZES, MAX_PULSES, PULSE_LIMITS, RATE_LEVELS, allowed_splits

SEED = 20
SURVIVORS = 6
MAX_VECTORS = 40000
HIGHBAND_RANGE = (2874, 31175)  # of the frequencies in that codebook
# What a bit costs in weighted squared error (Q20): the encoder's weights at a usual speech activity.
LSF_BIT_COST = {'CB0': 45 * 32, 'CB1': 75 * 32}
LTP_BIT_COST = 5 / 256


def sample(rows, count, random):
    return rows if len(rows) <= count else rows[random.choice(len(rows), count, replace=False)]


# --- Line spectral frequencies ---


def code_lengths(counts):
    widths = counts + 0.1 + counts.sum() * 32 / 65536
    return -np.log2(widths / widths.sum())


def spread_start(rows, size, random):
    """Cluster centres to start from, each likely far from those before."""
    centres = [rows[random.integers(len(rows))]]
    distance = np.full(len(rows), np.inf)
    for _ in range(size - 1):
        distance = np.minimum(distance, ((rows - centres[-1])**2).sum(1))
        centres.append(rows[random.choice(len(rows), p=distance / distance.sum())])
    return np.array(centres)


def errors(rows, weights, vectors):
    """Weighted squared distance of every row to every vector."""
    return (weights * rows**2).sum(1)[:, None] - 2 * (weights * rows) @ vectors.T + weights @ (vectors**2).T


def cluster(rows, weights, size, bit_cost, random):
    vectors = spread_start(sample(rows, 8000, random), size, random)
    counts = np.ones(size)
    for _ in range(15):
        cost = errors(rows, weights, vectors) + bit_cost * code_lengths(counts)
        choice = cost.argmin(1)
        counts = np.bincount(choice, minlength=size).astype(float)
        vectors = centroids(rows, weights, choice, vectors)
        for empty in np.flatnonzero(counts < 5):  # half of the largest cluster
            vectors[empty] = vectors[counts.argmax()] * (1 + 0.01 * random.standard_normal(rows.shape[1]))
    return vectors, counts


def centroids(rows, weights, choice, old):
    def sums(values):
        return np.stack([np.bincount(choice, column, minlength=len(old)) for column in values.T], 1)

    total, weighted = sums(weights), sums(weights * rows)
    return np.where(total > 0, weighted / np.maximum(total, 1e-9), old)


def search(rows, weights, stages, bit_cost):
    """The encoder's search: the best few paths through the stages."""
    count = len(rows)
    left = rows[:, None, :]
    paths = np.zeros((count, 1, 0), int)
    spent = np.zeros((count, 1))
    for vectors, counts in stages:
        lengths = bit_cost * code_lengths(counts)
        cost = np.stack([errors(left[:, m], weights, vectors) for m in range(left.shape[1])], 1)
        cost += spent[:, :, None] + lengths
        flat = cost.reshape(count, -1)
        keep = min(SURVIVORS, flat.shape[1])
        best = np.argpartition(flat, keep - 1, axis=1)[:, :keep]
        path, vector = np.divmod(best, len(vectors))
        everyone = np.arange(count)[:, None]
        left = left[everyone, path] - vectors[vector]
        spent = spent[everyone, path] + lengths[vector]
        paths = np.concatenate([paths[everyone, path], vector[:, :, None]], 2)
    final = (weights[:, None] * left**2).sum(2) + spent
    winner = final.argmin(1)
    everyone = np.arange(count)
    return paths[everyone, winner], left[everyone, winner], final.min(1).mean()


def train_codebook(name, rows):
    """Stage by stage on what the ones before leave, then all stages in turn on what the others leave."""
    random = np.random.default_rng(SEED)
    order = int(name[-2:])
    bit_cost = LSF_BIT_COST[name[:3]]
    rows = sample(rows, MAX_VECTORS, random)
    frequencies, weights = rows[:, :order], rows[:, order:2 * order] / 65536
    stages = []
    left = frequencies
    for size in LSF_STAGES[name]:
        stages.append(cluster(left, weights, size, bit_cost, random))
        left = search(frequencies, weights, stages, bit_cost)[1]
    for _ in range(12):
        paths, left, cost = search(frequencies, weights, stages, bit_cost)
        for s, (vectors, _) in enumerate(stages):
            aimed_at = left + vectors[paths[:, s]]
            vectors = centroids(aimed_at, weights, paths[:, s], vectors)
            stages[s] = (vectors, np.bincount(paths[:, s], minlength=len(vectors)).astype(float))
            left = aimed_at - vectors[paths[:, s]]
    bits = sum(code_lengths(counts)[paths[:, s]].mean() for s, (_, counts) in enumerate(stages))
    print(f'{name}: {len(rows)} vectors, {bits:.1f} bits, cost {cost:.0f}')
    gaps = np.diff(np.concatenate([np.zeros((len(rows), 1)), frequencies, np.full((len(rows), 1), 32768)], 1), axis=1)
    return {'stages': [{'vectors': vectors, 'counts': counts} for vectors, counts in stages],
            'min_distance': np.maximum(np.quantile(gaps, 0.002, axis=0), 3)}


# --- Long-term prediction ---


def train_ltp(rows):
    """Three codebooks of growing size. A frame takes the one that suits its four subframes together."""
    random = np.random.default_rng(SEED)
    rows = rows[:len(rows) // 4 * 4].reshape(-1, 4, 30)
    rows = sample(rows, 12000, random)
    targets = rows[:, :, :5] / 16384
    weights = rows[:, :, 5:].reshape(-1, 4, 5, 5) / 2**18
    strength = targets.sum((1, 2))
    groups = np.digitize(strength, np.quantile(strength, [0.33, 0.67]))
    codebooks = []
    for i, size in enumerate(LTP_SIZES):
        start = sample(targets[groups == i].reshape(-1, 5), size, random)
        codebooks.append((start, np.ones(size)))

    def cost_of(vectors, counts):
        difference = targets[:, :, None] - vectors
        error = np.einsum('fski,fsij,fskj->fsk', difference, weights, difference, optimize=True)
        return error + LTP_BIT_COST * code_lengths(counts)

    for _ in range(20):
        costs = [cost_of(*codebook) for codebook in codebooks]
        frame_costs = np.stack([cost.min(2).sum(1) for cost in costs], 1)
        chosen = frame_costs.argmin(1)
        for i, size in enumerate(LTP_SIZES):
            mine = chosen == i
            if mine.sum() < 100:
                continue
            choice = costs[i][mine].argmin(2).ravel()
            w, t = weights[mine].reshape(-1, 5, 5), targets[mine].reshape(-1, 5)
            vectors = codebooks[i][0].copy()
            counts = np.bincount(choice, minlength=size).astype(float)
            for v in range(size):
                if counts[v] < 5:
                    vectors[v] = vectors[counts.argmax()] * (1 + 0.1 * random.standard_normal(5))
                    continue
                matrix = w[choice == v].sum(0)
                matrix += np.eye(5) * np.trace(matrix) * 1e-3
                vectors[v] = np.linalg.solve(matrix, np.einsum('nij,nj->i', w[choice == v], t[choice == v]))
            codebooks[i] = (np.clip(vectors, -0.95, 1.6), counts)
    print(f'LTP: {len(rows)} frames, shares {np.bincount(chosen, minlength=3) / len(rows)}, cost {frame_costs.min(1).mean():.3f}')
    return ([{'vectors': vectors, 'counts': counts} for vectors, counts in codebooks], float(np.median(frame_costs.min(1))))


# --- Symbols ---

COLUMNS = {}
_place = 0
for _name, _width in (('speech', 1), ('type_offset', 1), ('gains', 4), ('nlsf', 10), ('interpolation', 1), ('lag', 1),
                      ('contour', 1), ('periodicity', 1), ('ltp', 4), ('ltp_scale', 1), ('voice_active', 1)):
    COLUMNS[_name] = slice(_place, _place + _width)
    _place += _width
PULSES = slice(_place, None)


def count(values, size):
    return np.bincount(np.ravel(values).astype(int), minlength=size).astype(float)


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
            bits[:, r] = histograms @ code_lengths(seen)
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


def draw_into_range(vectors):
    """Towards even spacing, as far as each needs: its order stays and no resonance gets sharper."""
    even = np.arange(1, 9) * 32768 / 9
    excess = np.clip(vectors, *HIGHBAND_RANGE) - vectors
    share = np.divide(excess, even - vectors, out=np.zeros_like(excess), where=excess != 0).max(1, keepdims=True)
    return vectors + share * (even - vectors)


def train_highband(rows):
    random = np.random.default_rng(SEED)
    rows = sample(rows.astype(float), MAX_VECTORS, random)
    vectors, _ = cluster(rows, np.ones_like(rows), 254, 0, random)
    print(f'high band: {len(rows)} vectors, {errors(rows, np.ones_like(rows), vectors).min(1).mean()**0.5:.0f} away')
    return np.concatenate([np.zeros((1, 8)), draw_into_range(np.sort(vectors, 1)), np.zeros((1, 8))])
