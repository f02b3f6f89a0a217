"""Codebooks by weighted clustering. `rows` are the vectors to be coded; `weights`, of the same shape, say what a
squared error in each of their values costs."""

import numpy as np

from linear import total
from probabilities import code_lengths

RARE = 5  # a vector chosen less often than this is given to the largest cluster


def sample(rows, count, random):
    return rows if len(rows) <= count else rows[random.choice(len(rows), count, replace=False)]


def errors(rows, weights, vectors):
    """Weighted squared distance of every row to every vector."""
    result = np.zeros((len(vectors), len(rows)))
    step = max(256, 32768 // len(vectors))  # blocks that stay in the cache
    for start in range(0, len(rows), step):
        block = slice(start, start + step)
        summed = np.zeros_like(result[:, block])
        for values, weight, entries in zip(rows[block].T.copy(), weights[block].T.copy(), vectors.T):
            term = values - entries[:, None]
            term *= term
            term *= weight
            summed += term
        result[:, block] = summed
    return result.T


def nearest(rows, weights, vectors, prices=0):
    """For each row the vector whose error and price together are least."""
    blocks = [slice(start, start + 2048) for start in range(0, len(rows), 2048)]
    return np.concatenate([(errors(rows[b], weights[b], vectors) + prices).argmin(1) for b in blocks])


def centroids(rows, weights, choice, old):
    """The best vector for the rows that chose each; the old one where none did."""
    def sums(values):
        return np.stack([np.bincount(choice, column, minlength=len(old)) for column in values.T], 1)

    weight, weighted = sums(weights), sums(weights * rows)
    return np.where(weight > 0, weighted / np.where(weight > 0, weight, 1), old)


def with_both_signs(vectors):
    return np.concatenate([vectors, -vectors])


def signed_centroids(rows, weights, choice, old):
    """`choice` counts in with_both_signs(old)."""
    negative, vector = np.divmod(choice, len(old))
    return centroids(rows * (1 - 2 * negative)[:, None], weights, vector, old)


def spread_start(rows, size, random):
    """Vectors to start from, each likely far from those before."""
    vectors = [rows[random.integers(len(rows))]]
    distance = np.full(len(rows), np.inf)
    for _ in range(size - 1):
        distance = np.minimum(distance, total((rows - vectors[-1])**2, 1))
        reach = np.add.accumulate(distance)
        vectors.append(rows[np.searchsorted(reach, random.random() * reach[-1])])
    return np.array(vectors, float)


def cluster(rows, weights, size, random, bit_cost=0, signed=False, first_is_zero=False, rounds=15):
    """`size` vectors and how often each is chosen. `weights` may be None for the plain distance. `bit_cost` is the
    error that one bit of an entropy-coded index is worth. A `signed` vector also serves as its negative."""
    rows = np.asarray(rows, float)
    weights = np.ones_like(rows) if weights is None else weights
    vectors = spread_start(sample(rows, 8000, random), size, random)
    counts = np.ones(size)
    for left in reversed(range(rounds)):
        prices = bit_cost * code_lengths(counts)
        if signed:
            choice = nearest(rows, weights, with_both_signs(vectors), np.tile(prices, 2))
        else:
            choice = nearest(rows, weights, vectors, prices)
        counts = np.bincount(choice % size, minlength=size).astype(float)
        vectors = signed_centroids(rows, weights, choice, vectors)
        if left > 0:
            for rare, large in zip(np.flatnonzero(counts < RARE), np.argsort(-counts, kind='stable')):
                vectors[rare] = vectors[large] * (1 + 0.01 * random.standard_normal(rows.shape[1]))
        if first_is_zero:
            vectors[0] = 0
    return vectors, counts


def cluster_logarithms(values, size, random):
    """Rising levels for positive values, whose errors count as ratios."""
    levels, _ = cluster(np.log(values)[:, None], None, size, random, rounds=60)
    return np.exp(np.sort(levels[:, 0]))
