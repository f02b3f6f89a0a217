"""Learns the codebooks by clustering what the encoder wanted to code, with its own measure of error and bits."""

import numpy as np

from clustering import centroids, cluster, errors, sample
from linear import solve, total
from model import LSF_STAGES, LTP_SIZES
from probabilities import code_lengths
from write_tables import HIGHBAND_CORRECTIONS

SEED = 20
SURVIVORS = 6
MAX_VECTORS = 40000
HIGHBAND_RANGE = (2874, 31175)  # of the frequencies in that codebook
HIGHBAND_MIN_GAP = 1400
# What a bit costs in weighted squared error (Q20): the encoder's weights at a usual speech activity.
LSF_BIT_COST = {'CB0': 45 * 32, 'CB1': 75 * 32}
LTP_BIT_COST = 5 / 256


# --- Line spectral frequencies ---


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
        best = np.argsort(flat, 1, kind='stable')[:, :keep]
        path, vector = np.divmod(best, len(vectors))
        everyone = np.arange(count)[:, None]
        left = left[everyone, path] - vectors[vector]
        spent = spent[everyone, path] + lengths[vector]
        paths = np.concatenate([paths[everyone, path], vector[:, :, None]], 2)
    final = total(weights[:, None] * left**2, 2) + spent
    winner = final.argmin(1)
    everyone = np.arange(count)
    return paths[everyone, winner], left[everyone, winner]


def train_codebook(name, rows):
    """Trains stage by stage on what the ones before leave, then all stages in turn on what the others leave."""
    random = np.random.default_rng(SEED)
    order = int(name[-2:])
    bit_cost = LSF_BIT_COST[name[:3]]
    rows = sample(rows, MAX_VECTORS, random)
    frequencies, weights = rows[:, :order], rows[:, order:2 * order] / 65536
    stages = []
    left = frequencies
    for size in LSF_STAGES[name]:
        stages.append(cluster(left, weights, size, random, bit_cost))
        left = search(frequencies, weights, stages, bit_cost)[1]
    for _ in range(12):
        paths, left = search(frequencies, weights, stages, bit_cost)
        for s, (vectors, _) in enumerate(stages):
            aimed_at = left + vectors[paths[:, s]]
            vectors = centroids(aimed_at, weights, paths[:, s], vectors)
            stages[s] = (vectors, np.bincount(paths[:, s], minlength=len(vectors)).astype(float))
            left = aimed_at - vectors[paths[:, s]]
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
        error = sum(difference[..., i] * weights[:, :, None, i, j] * difference[..., j] for i, j in np.ndindex(5, 5))
        return error + LTP_BIT_COST * code_lengths(counts)

    for _ in range(20):
        costs = [cost_of(*codebook) for codebook in codebooks]
        frame_costs = np.stack([total(cost.min(2), 1) for cost in costs], 1)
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
                matrix = total(w[choice == v])
                matrix += np.eye(5) * total(np.diag(matrix)) * 1e-3
                vectors[v] = solve(matrix, total(total(w[choice == v] * t[choice == v, None], 2)))
            codebooks[i] = (np.clip(vectors, -0.95, 1.6), counts)
    trained = [{'vectors': vectors, 'counts': counts} for vectors, counts in codebooks]
    return trained, float(np.median(frame_costs.min(1)))


# --- The high band ---


def draw_into_range(vectors):
    """Moves each vector towards even spacing, as far as it needs: into the range, and so far apart that no correction
    brings two frequencies together, which would whistle. Its order stays and no resonance gets sharper."""
    def needed_share(values, wanted, even):
        return np.divide(wanted - values, even - values, out=np.zeros_like(values), where=wanted != values).max(1)

    even = np.arange(1, 9) * 32768 / 9
    gaps = np.diff(vectors)
    safe_gaps = HIGHBAND_MIN_GAP - np.diff(HIGHBAND_CORRECTIONS).min(0)
    share = np.maximum(needed_share(vectors, np.clip(vectors, *HIGHBAND_RANGE), even),
                       needed_share(gaps, np.maximum(gaps, safe_gaps), even[0]))
    return vectors + share[:, None] * (even - vectors)


def train_highband(rows):
    random = np.random.default_rng(SEED)
    rows = sample(rows.astype(float), MAX_VECTORS, random)
    vectors, _ = cluster(rows, None, 254, random)
    return np.concatenate([np.zeros((1, 8)), draw_into_range(np.sort(vectors, 1)), np.zeros((1, 8))])
