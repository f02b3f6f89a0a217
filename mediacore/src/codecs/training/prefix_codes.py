"""Counts of symbols into complete prefix codes: every symbol has a word, and every string of bits begins with one."""

import numpy as np


def word_lengths(counts, limit):
    """The best lengths of at most `limit` bits, by packaging and merging."""
    coins = sorted((int(n) + 1, (symbol,)) for symbol, n in enumerate(counts))
    row = coins
    for _ in range(limit - 1):
        packages = [(a[0] + b[0], a[1] + b[1]) for a, b in zip(row[::2], row[1::2])]
        row = sorted(coins + packages)
    return np.bincount([symbol for _, symbols in row[:2 * len(coins) - 2] for symbol in symbols])


def words(lengths):
    """The words, which count upwards, shorter ones first."""
    result = np.zeros(len(lengths), int)
    word = length = 0
    for symbol in np.argsort(lengths, kind='stable'):
        word <<= int(lengths[symbol]) - length
        length = int(lengths[symbol])
        result[symbol] = word
        word += 1
    return result


def decoder_tree(lengths):
    """For each node, the root first, where the bits 0 and 1 lead: to a node if positive, else to minus the symbol."""
    tree = [[None, None]]
    for symbol, (word, length) in enumerate(zip(words(lengths), lengths)):
        node = 0
        for place in range(length - 1, 0, -1):
            bit = word >> place & 1
            if tree[node][bit] is None:
                tree[node][bit] = len(tree)
                tree.append([None, None])
            node = tree[node][bit]
        tree[node][word & 1] = -symbol
    return np.array(tree)
