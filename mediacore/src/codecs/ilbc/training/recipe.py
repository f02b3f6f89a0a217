"""iLBC's tables. Only the codebook of the line spectral frequencies is trained; the others are formulas or given."""

import numpy as np

from clustering import cluster, sample
from linear import total
from source import Source

SEED = 15
SPLITS = [(slice(0, 3), 64), (slice(3, 6), 128), (slice(6, 10), 128)]
LSF_MEAN = np.array([2308, 3652, 5434, 7885, 10255, 12559, 15160, 17513, 20328, 22752])
ACOS_SLOPES = [-26887, -8812, -5323, -3813, -2979, -2444, -2081, -1811, -1608, -1450, -1322, -1219, -1132, -1059, -998,
               -946, -901, -861, -827, -797, -772, -750, -730, -713, -699, -687, -677, -668, -662, -657, -654, -652]
# The logarithm of the state's scale runs in straight lines through these. Even steps would overflow the tables where
# their formats change.
SCALE_CORNERS = {0: 1, 1: 1.072, 2: 1.140, 3: 1.206, 27: 2.46, 36: 2.76, 58: 3.66, 63: 4.0603}
GIVEN_SCALE_LIMITS = {0: 118, 1: 163, 2: 222, 62: 109782723, 63: 2**31 - 1}
GAIN_GUARD = 32767
GIVEN = {
    'kHpInCoefs': [3798, -7596, 3798, 7807, -3733],
    'kHpOutCoefs': [3849, -7699, 3849, 7918, -3833],
    'kLsfDimCb': [part.stop - part.start for part, _ in SPLITS],
    'kLsfSizeCb': [size for _, size in SPLITS],
    'kLsfMean': LSF_MEAN,
    'kLspMean': [31476, 29565, 25819, 18725, 10276, 1236, -9049, -17600, -25884, -30618],
    'kLsfWeight20ms': [12288, 8192, 4096, 0],
    'kLsfWeight30ms': [8192, 16384, 10923, 5461, 0, 0],
    'kAcosDerivative': ACOS_SLOPES + ACOS_SLOPES[::-1],
    'kStartSequenceEnrgWin': [1638, 1843, 2048, 1843, 1638],
    'kStateSq3': [-30473, -17838, -9257, -2537, 3639, 10893, 19958, 32636],
    'kSearchRange': [[58, 58, 58], [108, 44, 44]] + [[108, 108, 108]] * 3,
    'kFilterRange': [63, 85, 125, 147, 147],
    'kCbFiltersRev': [-140, 446, -755, 3302, 2922, -590, 343, -138],
    'kAlpha': [6554, 13107, 19661, 26214],
    'kGainSq3': [-16384, -10813, -5407, 0, 4096, 8192, 12288, 16384, GAIN_GUARD],
    'kPlcPerSqr': [839, 1343, 2048, 2998, 4247, 5849],
    'kPlcPitchFact': [0, 5462, 10922, 16384, 21846, 27306],
    'kPlcPfSlope': [26667, 18729, 13653, 10258, 7901, 6214],
    'kEnhPlocs': 160 + 320 * np.arange(8),
    'kEnhWt': [4800, 16384, 27968],
    'kLpFiltCoefs': [-273, 512, 1297, 1696, 1297, 512, -273],
    'kLsfBits': [6, 7, 7],
    'kStartBlockBits': [2, 3],
    'kScaleBits': 6,
    'kGainBits': [5, 4, 3],
    'kCodebookBits': [7, 7, 7, 8, 7, 7] + [8] * 9,
    'kClassBits': [[48, 64, 192], [64, 96, 240]],
}


def start():
    random = np.random.default_rng(SEED)
    return [np.sort(LSF_MEAN[part] * (1 + 0.05 * random.standard_normal((size, part.stop - part.start))), 1)
            for part, size in SPLITS]


def train(model, collector):
    random = np.random.default_rng(SEED)
    lsf = sample(collector.run(model, 8)['lsf'], 60000, random)
    model[:] = [cluster(lsf[:, part], None, size, random, rounds=40)[0] for part, size in SPLITS]


def q15(values):
    return np.minimum(values * 32768, 32767)


def prediction_tables():
    lags = np.arange(11)
    cosines = np.cos(np.pi * np.arange(65) / 64)
    grid = np.trunc(32768 * np.cos(np.pi * np.arange(61) / 60))
    grid[[0, 20, 40, 60]] = 32760, 16384, -16384, -32760
    rise, fall = np.sin(np.pi * np.arange(1, 201) / 400)**2, np.cos(np.pi * np.arange(40) / 80)
    return {
        'kLpcWin': q15(np.sin(np.pi * np.arange(1, 241) / 241)**2),
        'kLpcAsymWin': q15(np.concatenate([rise, fall])),
        'kLpcChirpSyntDenum': q15(0.9025**lags),
        'kLpcChirpWeightDenum': q15(0.4222**lags),
        'kCos': q15(cosines[:-1]),
        'kCosDerivative': np.diff(cosines) * 2**19,
        'kCosGrid': grid,
    }, np.minimum(np.exp(-(2 * np.pi * 60 * lags / 8000)**2 / 2) * 2**31, 2**31 - 1)


def state_tables():
    index = np.arange(64)
    levels = 10**np.interp(index, list(SCALE_CORNERS), list(SCALE_CORNERS.values()))
    limits = levels * np.roll(levels, -1)
    limits[list(GIVEN_SCALE_LIMITS)] = list(GIVEN_SCALE_LIMITS.values())
    return {'kScale': 4.5 / levels * np.where(index < 27, 2**16, 2**21),
            'kFrgQuantMod': levels / 4.5 * np.select([index < 37, index < 59], [2**8, 2**5], 2**3)}, limits


def gain_tables():
    first = np.round(614.4 * np.arange(1, 33))
    return {'kGainSq5': [*first, GAIN_GUARD], 'kGainSq4': [*2457.6 * (np.arange(16) - 7), GAIN_GUARD],
            'kGainSq5Sq': first**2 // 16384}


def quarter_sample_phases():
    time = np.arange(-3, 4) + np.arange(4)[:, None] / 4
    taps = np.sinc(time) * (1 + np.cos(np.pi * time / 4))
    taps = np.round(4096 * taps / total(taps, 1)[:, None])
    taps[np.arange(4), taps.argmax(1)] += 4096 - taps.sum(1)
    return taps


def write(model):
    prediction, lag_window = prediction_tables()
    state, scale_limits = state_tables()
    tables = GIVEN | prediction | state | gain_tables()
    tables['kEnhPolyPhaser'] = quarter_sample_phases()
    tables['kLsfCb'] = np.concatenate([split.ravel() for split in model])
    out = Source('codecs/ilbc/tables.h', 'ilbc')
    for name, values in tables.items():
        out.table('int16_t', f'VrtcIlbcfix_{name}', values)
    out.table('int32_t', 'VrtcIlbcfix_kLpcLagWin', lag_window)
    out.table('int32_t', 'VrtcIlbcfix_kChooseFrgQuant', scale_limits)
    out.line('const int16_t* const VrtcIlbcfix_kGain[3] = '
             '{VrtcIlbcfix_kGainSq5, VrtcIlbcfix_kGainSq4, VrtcIlbcfix_kGainSq3};')
    return out
