"""Linear algebra in which every sum has one order, so that the result is the same wherever it is made."""

import numpy as np


def total(values, axis=0):
    """The sum along an axis, from the first term to the last."""
    return np.take(np.add.accumulate(np.asarray(values), axis), -1, axis)


def mean(values, axis=0):
    return total(values, axis) / np.shape(values)[axis]


def product(a, b):
    """The matrix product; either may be a vector."""
    a, b = np.asarray(a, float), np.asarray(b, float)
    result = np.zeros(a.shape[:-1] + b.shape[1:])
    for i, row in enumerate(b):
        result += np.multiply.outer(a[..., i], row)
    return result


def solve(matrix, right):
    """x with matrix x = right, by elimination."""
    rows = np.column_stack([matrix, right]).astype(float)
    for i in range(len(rows)):
        pivot = i + np.abs(rows[i:, i]).argmax()
        rows[[i, pivot]] = rows[[pivot, i]]
        unit = rows[i] / rows[i, i]
        rows -= np.outer(rows[:, i], unit)
        rows[i] = unit
    return rows[:, -1]


def least_squares(basis, wanted):
    """x that brings basis x nearest to wanted."""
    return solve(product(basis.T, basis), product(basis.T, wanted))


def covariance(rows):
    centred = rows - mean(rows)
    return np.array([mean(centred * column[:, None]) for column in centred.T])


def eigenvectors(matrix, sweeps=12):
    """Returns, by Jacobi's rotations, a symmetric matrix's eigenvalues in falling order, and its eigenvectors as rows,
    each with its largest entry positive."""
    a = np.array(matrix, float)
    vectors = np.eye(len(a))
    for _ in range(sweeps):
        for p, q in zip(*np.triu_indices(len(a), 1)):
            if a[p, q] == 0:
                continue
            spread = a[q, q] - a[p, p]
            angle = np.pi / 4 if spread == 0 else np.arctan(2 * a[p, q] / spread) / 2
            cos, sin = np.cos(angle), np.sin(angle)
            for rows in (a, a.T, vectors):
                rows[p], rows[q] = cos * rows[p] - sin * rows[q], sin * rows[p] + cos * rows[q]
    order = np.argsort(-np.diag(a), kind='stable')
    vectors = vectors[order]
    largest = vectors[np.arange(len(a)), np.abs(vectors).argmax(1)]
    return np.diag(a)[order], vectors * np.sign(largest)[:, None]
