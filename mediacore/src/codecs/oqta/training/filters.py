"""The codec's filters, designed from what each has to do. Frequencies are angles: pi is half the sampling rate."""

import numpy as np

from linear import least_squares, mean, product, total


def minimise(cost, start, rounds=4000):
    """Nelder and Mead's simplex search."""
    n = len(start)
    simplex = [np.array(start, float)]
    simplex += [simplex[0] + 0.05 * np.eye(n)[i] for i in range(n)]
    values = [cost(x) for x in simplex]
    for _ in range(rounds):
        order = np.argsort(values, kind='stable')
        simplex = [simplex[i] for i in order]
        values = [values[i] for i in order]
        centre = mean(simplex[:-1])
        for stretch in (1.0, 2.0, 0.5, -0.5):
            x = centre + stretch * (centre - simplex[-1])
            value = cost(x)
            if stretch == 1.0 and value < values[0]:
                further = centre + 2 * (centre - simplex[-1])
                if cost(further) < value:
                    x, value = further, cost(further)
            if value < values[-2] or stretch == -0.5 and value < values[-1]:
                simplex[-1], values[-1] = x, value
                break
        else:
            simplex = [(x + simplex[0]) / 2 for x in simplex]
            values = [cost(x) for x in simplex]
    return simplex[int(np.argmin(values))]


def all_pass(c, w):
    z = np.exp(-1j * w)
    return (c + z) / (1 + c * z)


def half_band_pair(sections, stop, notch=None):
    """All-pass coefficients of the two phases, the undelayed one first, whose sum is small from `stop` on."""
    w = np.linspace(stop, np.pi, 400)

    def phases(x, w):
        even = np.prod([all_pass(c, 2 * w) for c in x[:sections]], axis=0)
        odd = np.prod([all_pass(c, 2 * w) for c in x[sections:]], axis=0)
        both = (even + np.exp(-1j * w) * odd) / 2
        return both if notch is None else both * (1 + all_pass(notch, 2 * w)) / 2

    def cost(x):
        return 9.0 if np.any(np.abs(x) >= 1) else np.abs(phases(x, w)).max()

    grid = np.linspace(0.08, 0.9, 2 * sections)
    x = minimise(cost, np.concatenate([grid[0::2], grid[1::2]]))
    return x[:sections], x[sections:]


def poles(radius, angle):
    return np.array([2 * radius * np.cos(angle), -radius * radius])


def shaped_fir(cutoff, fractions, taps):
    """A low-pass of two poles and a symmetric FIR with `fractions` phases; returns poles and phases."""
    w = np.linspace(0, np.pi * fractions, 400 * fractions)
    edge = 0.86 * cutoff
    past = 1.12 * cutoff
    wanted = np.where(w <= edge, 1.0, 0.0)
    weight = np.where(w <= edge, 1.0, np.where(w >= past, 4.0, 0.0))
    places = np.arange(taps * fractions // 2) + 0.5

    def design(radius):
        ar = poles(radius, cutoff)
        response = 1 / np.abs(1 - ar[0] * np.exp(-1j * w) - ar[1] * np.exp(-2j * w))
        basis = 2 * np.cos(np.outer(w / fractions, places)) * response[:, None]
        half = least_squares(basis * weight[:, None], wanted * weight)
        return np.abs((product(basis, half) - wanted) * weight).max(), ar, half

    _, ar, half = min((design(radius) for radius in np.arange(0.1, 0.85, 0.05)), key=lambda d: d[0])
    prototype = np.concatenate([half[::-1], half]) * fractions
    phases = np.array([prototype[fractions - 1 - p::fractions] for p in range(fractions)])
    # The same level in every phase: a difference would be heard as a tone.
    gain = 1 - total(ar)
    return ar, phases * (gain / total(phases, 1))[:, None]


def interpolator(phases, taps=6, band=0.62 * np.pi):
    """First halves of the taps that give the signal between its two middle samples."""
    w = np.linspace(0, band, 200)
    rows = []
    for phase in range(phases):
        time = taps / 2 - 1 + (phase + 0.5) / phases
        basis = np.exp(-1j * np.outer(w, np.arange(taps)))
        wanted = np.exp(-1j * w * time)
        h = least_squares(np.vstack([basis.real, basis.imag]), np.concatenate([wanted.real, wanted.imag]))
        rows.append((h / total(h))[:taps // 2])
    rows = np.array(rows)
    # The second half is the first of the mirrored phase, so their levels are set together.
    return rows / (total(rows, 1) + total(rows[::-1], 1))[:, None]


def chebyshev(order, stop, attenuation, high_pass=False):
    """Sections (b, a) of an inverse Chebyshev filter whose stop band begins at `stop`."""
    epsilon = 1 / np.sqrt(10**(attenuation / 10) - 1)
    width = np.arcsinh(1 / epsilon) / order
    scale = np.tan(stop / 2)
    sections = []
    for k in range(order // 2):
        angle = np.pi * (2 * k + 1) / (2 * order)
        pole = 1 / (-np.sinh(width) * np.sin(angle) + 1j * np.cosh(width) * np.cos(angle))
        zero = 1j / np.cos(angle)
        pole, zero = (scale / pole, scale / zero) if high_pass else (scale * pole, scale * zero)
        pole, zero = (1 + pole) / (1 - pole), (1 + zero) / (1 - zero)
        b = np.array([1, -2 * zero.real, abs(zero)**2])
        a = np.array([1, -2 * pole.real, abs(pole)**2])
        sign = -1 if high_pass else 1
        turn = np.array([1, sign, 1])
        sections.append((b * product(a, turn) / product(b, turn), a))
    return sections


def butterworth(cutoff, high_pass=False):
    """b and a of a second-order section."""
    k = np.tan(cutoff / 2)
    norm = 1 + np.sqrt(2) * k + k * k
    b = np.array([1, -2, 1]) if high_pass else np.array([1, 2, 1]) * k * k
    return b / norm, np.array([1, 2 * (k * k - 1) / norm, (1 - np.sqrt(2) * k + k * k) / norm])
