"""HVXC's codebooks. Each depends on those before it: the line spectral pairs make the residual, whose envelope leaves
the corrections. So they are trained in that order, with a new run of the encoder between."""

import numpy as np

from clustering import centroids, cluster, cluster_logarithms, sample, signed_centroids, with_both_signs
from linear import mean, product, total
from source import Source

SEED = 7
LSP_UNIT = 2**20  # of collect.cc
VALUE_UNIT = 2**12
PREDICTION = 0.7
LSP_ROUNDS = 6
SPLITS = [(slice(0, 5), 64), (slice(5, 10), 16)]
HARMONIC_STAGES = [(slice(0, 2), 128), (slice(2, 6), 1024), (slice(6, 10), 512), (slice(10, 14), 64)]
POINTS = 44
MAX_ROWS = 40000


def with_rms_1(rows):
    return rows / np.sqrt(mean(rows**2, 1))[:, None]


def start():
    random = np.random.default_rng(SEED)

    def noise(rows, length, spread):
        return spread * random.standard_normal((rows, length))

    def second_stage():
        return [noise(size, 5, 0.02) for _, size in SPLITS]

    flat = np.arange(1, 11) / 11
    bends = np.sin(np.outer([1, 2, 3], np.pi * flat))
    return {
        'lsp_tbl': flat + product(noise(32, 3, 0.04), bends),
        'second_stages': [second_stage(), second_stage()],  # direct, predictive
        'cbLsp': noise(256, 10, 0.006),
        'envelope_gains': np.geomspace(2, 1500, 32),
        'envelope_shapes': [0.5 + noise(16, POINTS, 0.1) for _ in range(2)],
        'cb4k': [noise(size, part.stop - part.start, 20) * (np.arange(size) > 0)[:, None]
                 for part, size in HARMONIC_STAGES],
        'base_gains': np.append(0, np.geomspace(3, 3000, 15)),
        'base_shapes': with_rms_1(noise(64, 80, 1)),
        'quarter_gains': np.append(0, np.geomspace(3, 1000, 7)),
        'quarter_shapes': with_rms_1(noise(32, 40, 1)),
    }


def write(model):
    out = Source('codecs/hvxc/tables.h', 'hvxc')
    out.table('float', 'lsp_tbl', model['lsp_tbl'], decimals=5)
    for name, stage in zip(('d_tbl', 'pd_tbl'), model['second_stages']):
        out.record('LspSecondStage', name, stage, decimals=5)
    out.table('float', 'cbLsp', model['cbLsp'], decimals=5)
    out.record('EnvelopeBook', 'cba_lpc', [model['envelope_gains'], model['envelope_shapes']], decimals=4)
    out.record('HarmonicBooks', 'cb4k', model['cb4k'], decimals=2)
    out.record('BaseNoiseBook', 'cb', [model['base_gains'], model['base_shapes']], decimals=3)
    out.record('EnhancementNoiseBook', 'cbL1', [model['quarter_gains'], model['quarter_shapes']], decimals=3)
    return out


def lsp_base(first_stage, previous, predictive):
    return first_stage + PREDICTION * predictive * (previous - first_stage)


def cluster_second_stages(model, rows, random):
    """Trains each second stage on the frames that its mode brings nearer."""
    frames = sample(np.column_stack([rows['lsp'] / LSP_UNIT, rows['lsp_indices'][:, 0]]), MAX_ROWS, random)
    target, weights, previous, _ = np.split(frames[:, :-1], 4, 1)
    first_stage = model['lsp_tbl'][frames[:, -1].astype(int)]
    rests = [target - lsp_base(first_stage, previous, predictive) for predictive in (0, 1)]
    nearer = np.argmin([total(weights * rest**2, 1) for rest in rests], 0)
    for mode, rest in enumerate(rests):
        mine = nearer == mode
        model['second_stages'][mode] = [cluster(rest[mine, part], weights[mine, part], size, random, signed=True)[0]
                                        for part, size in SPLITS]


def refine_lsp(model, rows):
    """Moves each vector to the middle of what the encoder chose it for, one stage after the other."""
    target, weights, previous, _ = np.split(rows['lsp'] / LSP_UNIT, 4, 1)
    first, _, lower, upper, modes, _ = rows['lsp_indices'].T
    rest = target - lsp_base(model['lsp_tbl'][first], previous, modes[:, None])
    for mode, stage in enumerate(model['second_stages']):
        mine = modes == mode
        for i, ((part, _), choice) in enumerate(zip(SPLITS, (lower[mine], upper[mine]))):
            stage[i] = signed_centroids(rest[mine, part], weights[mine, part], choice, stage[i])
            rest[mine, part] -= with_both_signs(stage[i])[choice]
    share = 1 - PREDICTION * modes[:, None]
    model['lsp_tbl'] = centroids(model['lsp_tbl'][first] + rest / share, weights * share**2, first, model['lsp_tbl'])


def search_envelopes(shapes, values, weights):
    """The encoder's search: the two shapes of each row, and the gain that suits them."""
    pairs = (shapes[0][:, None] + shapes[1]).reshape(-1, POINTS)
    choices, gains = [], []
    for block in (slice(start, start + 256) for start in range(0, len(values), 256)):
        products = product(weights[block] * values[block], pairs.T)
        energies = product(weights[block], pairs.T**2)
        choices.append((products / np.sqrt(energies)).argmax(1))
        gains.append(np.take_along_axis(products / energies, choices[-1][:, None], 1))
    return np.divmod(np.concatenate(choices), len(shapes[1])), np.concatenate(gains)


def train_envelopes(model, rows, random):
    values, weights = np.split(sample(rows['envelope'], MAX_ROWS // 2, random) / VALUE_UNIT, 2, 1)
    weights /= total(weights * values**2, 1)[:, None]  # quiet frames count as much as loud ones
    unit = values * np.sqrt(total(weights, 1))[:, None]
    first, _ = cluster(unit, weights / total(weights, 1)[:, None], 16, random)
    shapes = [first, 0.05 * random.standard_normal((16, POINTS))]
    for _ in range(20):
        choices, gains = search_envelopes(shapes, values, weights)
        for book, other in ((1, 0), (0, 1)):
            aimed_at = values / gains - shapes[other][choices[other]]
            shapes[book] = centroids(aimed_at, weights * gains**2, choices[book], shapes[book])
        rms = np.sqrt(mean(np.ravel(shapes[0][:, None] + shapes[1])**2))
        shapes = [book / rms for book in shapes]
    model['envelope_shapes'] = shapes
    model['envelope_gains'] = cluster_logarithms(search_envelopes(shapes, values, weights)[1].ravel(), 32, random)


def train_corrections(model, rows, random):
    values, weights = np.split(sample(rows['remainder'], MAX_ROWS, random) / VALUE_UNIT, 2, 1)
    weights /= total(weights, 1)[:, None]
    for i, (part, size) in enumerate(HARMONIC_STAGES):
        coded = weights[:, part].all(1)  # a high voice lacks the last harmonics
        model['cb4k'][i], _ = cluster(values[coded, part], weights[coded, part], size, random, first_is_zero=True)


def train_noise_gains(model, name, rows, random):
    gains = rows[name].ravel() / VALUE_UNIT
    model[name][1:] = cluster_logarithms(sample(gains[gains >= 1], MAX_ROWS, random), len(model[name]) - 1, random)


def train(model, collector):
    random = np.random.default_rng(SEED)

    def run():
        return collector.run(model, 8)

    target, weights, _, _ = np.split(sample(run()['lsp'], MAX_ROWS, random) / LSP_UNIT, 4, 1)
    model['lsp_tbl'], _ = cluster(target, weights, 32, random)
    cluster_second_stages(model, run(), random)
    for _ in range(LSP_ROUNDS):
        refine_lsp(model, run())
    target, weights, _, base = np.split(sample(run()['lsp'], MAX_ROWS, random) / LSP_UNIT, 4, 1)
    model['cbLsp'], _ = cluster(target - base, weights, 256, random)

    rows = run()
    train_envelopes(model, rows, random)
    train_noise_gains(model, 'base_gains', rows, random)
    rows = run()
    train_corrections(model, rows, random)
    train_noise_gains(model, 'quarter_gains', rows, random)
