"""Counts of symbols into the tables of a range coder."""

import numpy as np

from linear import total

FULL = 65535
MIN_WIDTH = 32  # of a symbol's interval: bounds what a symbol can cost and keeps the range coder exact


def count(values, size):
    """How often each of the symbols 0 to size - 1 stands in `values`."""
    return np.bincount(np.ravel(values).astype(int), minlength=size).astype(float)


def interval_starts(counts, min_width=MIN_WIDTH):
    """Cumulative probabilities from 0 to FULL. A count of 0 marks a symbol that can't be, which gets no interval."""
    counts = np.asarray(counts, float)
    widths = np.where(counts > 0, min_width, 0)
    running = np.concatenate([[0], np.add.accumulate(counts)])
    starts = np.round(running / running[-1] * (FULL - widths.sum())).astype(int)
    return starts + np.concatenate([[0], np.cumsum(widths)])


def cdf(counts, min_width=MIN_WIDTH):
    """The table for symbols that all exist: one never counted keeps the smallest interval."""
    return interval_starts(np.asarray(counts, float) + 0.1, min_width)


def bits(starts, fraction_bits):
    """What each symbol of a cumulative table costs."""
    return np.round(-np.log2(np.diff(starts) / (FULL + 1)) * 2**fraction_bits).astype(int)


def code_lengths(counts):
    """About the bits that each symbol will cost with cdf(counts)."""
    widths = counts + 0.1 + total(counts) * MIN_WIDTH / (FULL + 1)
    return -np.log2(widths / total(widths))
