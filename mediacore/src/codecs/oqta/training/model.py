"""What training can change: codebooks and the counts behind the probability tables. `first_model` makes a plausible
start from formulas, good enough to run the encoder and count what it does."""

import numpy as np

from linear import product

LSF_STAGES = {  # vectors of each stage
    'CB0_10': [64, 16, 16, 8, 8, 8],
    'CB1_10': [32, 16, 8, 8, 8, 8],
    'CB0_16': [128, 16, 16, 8, 8, 8, 8, 8, 8, 8],
    'CB1_16': [32, 16, 8, 8, 8, 8, 8, 8, 8],
}
LTP_SIZES = [8, 16, 32]
PULSE_LIMITS = [6, 8, 12, 18]  # largest sum of 2, 4, 8 and 16 magnitudes
RATE_LEVELS = 9
MAX_PULSES = PULSE_LIMITS[-1]

# Uniform counts of the symbols that have one fixed table each, by table.
SYMBOLS = {
    'SamplingRates': 4, 'type_offset': 4, 'type_offset_joint': (4, 4), 'gain': (2, 64), 'delta_gain': 45,
    'NLSF_interpolation_factor': 5, 'pitch_lag_NB': 8 * 16 + 1, 'pitch_lag_MB': 12 * 16 + 1,
    'pitch_lag_WB': 16 * 16 + 1, 'pitch_lag_SWB': 24 * 16 + 1, 'pitch_contour_NB': 11, 'pitch_contour': 34,
    'LTP_per_index': 3, 'LTPscale': 3, 'Seed': 4, 'vadflag': 2, 'FrameTermination': 4, 'lsb': 2,
    'rate_levels': (2, RATE_LEVELS), 'pulses_per_block': (RATE_LEVELS + 1, MAX_PULSES + 2),
}


def binomial(n):
    row = np.ones(1)
    for _ in range(n):
        row = np.convolve(row, [0.5, 0.5])
    return row


def allowed_splits(table, total):
    """Which left halves keep both halves within the limits of their own size."""
    limit = PULSE_LIMITS[table - 1] if table else total
    left = np.arange(total + 1)
    return (left <= limit) & (total - left <= limit)


def first_model():
    random = np.random.default_rng(1)
    model = {}
    for name, sizes in LSF_STAGES.items():
        order = int(name[-2:])
        grid = np.arange(1, order + 1) * 32768 / (order + 1)
        stages = []
        for i, size in enumerate(sizes):
            spread = (1200 if i == 0 else 600 / i)
            bends = product(random.standard_normal((size, 3)), np.sin(np.outer([1, 2, 3], np.pi * grid / 32768)))
            vectors = spread * (bends if i == 0 else random.standard_normal((size, order)))
            vectors[0] = 0
            stages.append({'vectors': vectors + (grid if i == 0 else 0), 'counts': np.ones(size)})
        model[name] = {'stages': stages, 'min_distance': np.full(order + 1, 32768 // (12 * order))}

    shape = np.array([0.05, 0.2, 0.5, 0.2, 0.05])
    model['LTP'] = [{'vectors': np.outer(np.linspace(0.1 + 0.2 * i, 0.5 + 0.25 * i, size), shape),
                     'counts': np.ones(size)} for i, size in enumerate(LTP_SIZES)]
    model['LTP_middle_RD'] = 0.7
    model['bars_amplifiers'] = False  # whether the encoder leaves out filters that amplify

    counts = {name: np.ones(size, float) for name, size in SYMBOLS.items()}
    pulses = np.arange(MAX_PULSES + 2)
    for level in range(RATE_LEVELS + 1):
        mean = 0.3 * 1.7**level
        counts['pulses_per_block'][level] = (mean / (1 + mean))**pulses
    model['counts'] = counts
    model['shell'] = [[binomial(n) * allowed_splits(table, n) for n in range(1, PULSE_LIMITS[table] + 1)]
                      for table in range(4)]
    model['signs'] = np.full((4 * RATE_LEVELS, 2), 1.0)
    # Rates that give the decibels of OQTA_SNR_table_Q1, from 8 kHz to 24 kHz.
    curve = np.array([0, 7000, 9500, 12500, 16000, 20500, 26500, 0])
    model['rates'] = {name: curve * factor for name, factor in (('NB', 0.8), ('MB', 1), ('WB', 1.15), ('SWB', 1.4))}
    grid = (np.arange(8) + 1) * 32768 / 9
    bends = product(random.standard_normal((256, 3)), np.sin(np.outer([1, 2, 3], np.pi * grid / 32768)))
    model['highband'] = np.sort(grid + 900 * bends, axis=1)
    return model
