"""iSAC's tables. The height of the analysis window sets the bit rate, and with it the gains and all counts, so the
lower band is trained in rounds while the height settles. The upper bands follow."""

import numpy as np

from linear import covariance, eigenvectors, mean, product, total
from probabilities import FULL, bits, cdf, count
from source import Source

UNIT = 2**17  # of collect.cc
WIDEBAND_RATES = [14000, 20000, 26000, 32000]
SUPER_WIDEBAND_RATES = [40000, 51000, 46000, 56000]
CALIBRATED_RATE = 20000
DB_PER_KBIT = 0.6  # about what the signal must grow for 1 kbit/s more
HEIGHT_ROUNDS = 4
SUBFRAMES = 6

PITCH_TRANSFORM = np.array([[-0.5, -0.5, -0.5, -0.5], [0.67082039, 0.2236068, -0.2236068, -0.67082039],
                            [0.5, -0.5, -0.5, 0.5]])
# The step, the size of the first table, and the indices of each coefficient.
LAG_SETS = {
    'Lo': (2, 128, [range(-140, -19), range(-9, 10), range(1), range(-4, 5)]),
    'Mid': (1, 256, [range(-280, -39), range(-17, 18), range(1), range(-9, 10)]),
    'Hi': (0.5, 512, [range(-552, -79), range(-34, 33), range(1), range(-16, 18)]),
}
REFLECTION_BOUNDS = np.array([4663, 13612, 21458, 27566, 31441, 32767])
MODEL_ALPHABETS = [11] * 6 + [18]

# What a subframe's values are multiplied by, the number of levels, and the fraction bits of means and levels.
KLTS = {
    'Shape': (np.array([2.1] * 12 + [0.45] * 6), 578, 17, 10),
    'Gain': (np.array([4.0, 4.0]), 392, 8, 17),
}
T1_GAIN = np.array([[-26130, 19773], [19773, 26130]]) / 2**15

UPPER_SHAPE_STEP = 0.15
UPPER_SHAPE_ALPHABETS = {12: [13, 15, 19, 27, 19, 24, 32, 48],
                         16: [13, 15, 17, 29, 15, 16, 20, 35, 20, 20, 27, 54, 25, 27, 33, 70]}
UPPER_GAIN_MEAN = -3.3822
UPPER_GAIN_STEP = 0.1
UPPER_GAIN_LEFT = [-0.8, -1.0, -1.2, -2.2, -3.0, -12.7]
UPPER_GAIN_ALPHABETS = [17, 20, 25, 45, 77, 170]


def q15(matrix):
    return np.clip(np.round(np.ravel(matrix) * 2**15), -32767, 32767)


def axes(vectors):
    """The eigenvectors, as rows, of all vectors along the last axis; the strongest first."""
    return eigenvectors(covariance(vectors.reshape(-1, vectors.shape[-1])))[1]


def across(blocks, matrix):
    """The matrix applied to the vectors along the middle axis."""
    return product(blocks.swapaxes(1, 2), matrix.T).swapaxes(1, 2)


def cells(values, left, step, size):
    return np.clip(np.floor((values - left) / step + 0.5), 0, size - 1).astype(int)


def clamping_error(values, left, step, size):
    return total((values - np.clip(values, left, left + step * (size - 1)))**2)


def column_cdfs(symbols, alphabets):
    return [cdf(count(column, size)) for column, size in zip(symbols.T, alphabets)]


def share_levels(spreads, levels, most):
    """How many levels each coefficient gets, so that all reach equally many standard deviations."""
    sizes = np.ones(len(spreads), int)
    for _ in range(levels - len(spreads)):
        sizes[np.argmin(np.where(sizes < most, sizes / spreads, np.inf))] += 1
    return sizes


def train_klt(name, rows):
    scales, levels, mean_bits, level_bits = KLTS[name]
    means = np.round(mean(rows) * 2**mean_bits) / 2**mean_bits
    blocks = (rows - means).reshape(len(rows), SUBFRAMES, -1) * scales
    t1 = T1_GAIN if name == 'Gain' else axes(blocks).T
    blocks = product(blocks, t1)
    t2 = axes(blocks.swapaxes(1, 2))
    values = across(blocks, t2).reshape(len(rows), -1)

    klt = {'means': means, 't1': t1, 't2': t2, 'quant_min': [], 'levels': [], 'cdfs': []}
    most = 2**(16 - level_bits) - 1 if level_bits < 16 else levels  # what 16 bits can hold
    for column, size in zip(values.T, share_levels(np.sqrt(mean(values**2)), levels, most)):
        below = min([(size - 1) // 2, size // 2], key=lambda below: clamping_error(column, -below, 1, size))
        symbols = cells(column, -below, 1, size)
        counts = count(symbols, size)
        # The middle of each cell counts once, for those that nothing fell into. The outer cells keep to their
        # width: rare extremes would pull their centroids away from what is usual there.
        sums = np.bincount(symbols, np.clip(column, -below - 0.5, size - below - 0.5), size)
        klt['levels'].append((sums + np.arange(size) - below) / (counts + 1))
        klt['quant_min'].append(below)
        klt['cdfs'].append(cdf(counts))
    return klt


def is_stable(coefficients):
    a = np.array(coefficients)
    while len(a) and abs(a[-1]) < 0.99:
        a = (a[:-1] - a[-1] * a[-2::-1][:len(a) - 1]) / (1 - a[-1]**2)
    return len(a) == 0


def train_upper_shape(khz, rows):
    blocks = rows.reshape(len(rows), -1, 4)
    centre = mean(blocks.reshape(-1, 4))
    # The 16 kHz encoder's first frame takes the mean for a polynomial.
    while khz == 16 and not is_stable(centre):
        centre = 0.9 * centre
    intra = axes(blocks)[::-1]
    blocks = product(blocks - centre, intra.T)
    inter = axes(blocks.swapaxes(1, 2))[::-1]
    values = across(blocks, inter).reshape(len(rows), -1)

    shape = {'mean': centre, 'intra': intra, 'inter': inter.T, 'left': [], 'cdfs': []}
    for column, size in zip(values.T, UPPER_SHAPE_ALPHABETS[khz]):
        # With the left point free, either sign of an eigenvector clamps as little.
        from_the_middle = sorted(range(size), key=lambda below: abs(2 * below - size + 1))
        left = min((-below * UPPER_SHAPE_STEP for below in from_the_middle),
                   key=lambda left: clamping_error(column, left, UPPER_SHAPE_STEP, size))
        shape['left'].append(left)
        shape['cdfs'].append(cdf(count(cells(column, left, UPPER_SHAPE_STEP, size), size)))
    return shape


def train_upper_gains(rows):
    rows = rows - UPPER_GAIN_MEAN
    vectors = axes(rows)[::-1]
    cdfs = []
    for i, (left, size) in enumerate(zip(UPPER_GAIN_LEFT, UPPER_GAIN_ALPHABETS)):
        vectors[i] = min([vectors[i], -vectors[i]],
                         key=lambda v: clamping_error(product(rows, v), left, UPPER_GAIN_STEP, size))
        # The last is the level of all. Speech would clamp less with the other sign, but loud sound needs gains that
        # are far smaller than any of speech.
        if i == SUBFRAMES - 1:
            vectors[i] *= np.sign(total(vectors[i]))
        cdfs.append(cdf(count(cells(product(rows, vectors[i]), left, UPPER_GAIN_STEP, size), size)))
    return {'matrix': np.transpose(vectors), 'cdfs': cdfs}


def train_lower_band(model, rows):
    model['pitch_gain'] = cdf(count(rows['pitch_gain'], 144))
    for name, (_, _, indices) in LAG_SETS.items():
        model['lags' + name] = column_cdfs(rows['lags' + name], map(len, indices))
    for name in KLTS:
        model[name] = train_klt(name, rows[name] / UNIT)
    model['spectrum'] = column_cdfs(rows['spectrum'], MODEL_ALPHABETS)


def train_upper_bands(model, rows):
    for khz in UPPER_SHAPE_ALPHABETS:
        model[khz] = train_upper_shape(khz, rows[f'shape{khz}'] / UNIT)
    model['upper_gains'] = train_upper_gains(rows['upper_gains'] / UNIT)


def start():
    """A model trained on noise of about the right spread, with every symbol equally likely."""
    random = np.random.default_rng(15)

    def noise(width, own, shared, centre=0):
        return UNIT * (centre + own * random.standard_normal((2000, width)) + shared * random.standard_normal((2000, 1)))

    def no_symbols(width):
        return np.zeros((0, width), int)

    model = {'height': 0.009}
    train_lower_band(model, {'pitch_gain': no_symbols(1), 'spectrum': no_symbols(7), 'Shape': noise(108, 0.5, 0),
                             'Gain': noise(12, 0.5, 1.5, -3)} | {'lags' + name: no_symbols(4) for name in LAG_SETS})
    train_upper_bands(model, {'shape12': noise(8, 0.3, 0.1), 'shape16': noise(16, 0.3, 0.1),
                              'upper_gains': noise(6, 0.2, 1, UPPER_GAIN_MEAN)})
    return model


def train(model, collector):
    def lower_band_round():
        rows = collector.run(model, 16, 16000, *WIDEBAND_RATES)
        train_lower_band(model, rows)
        return rows

    lower_band_round()
    for _ in range(HEIGHT_ROUNDS):
        packets = lower_band_round()['packets']
        rate = mean(packets[packets[:, 0] == CALIBRATED_RATE, 1]) * 8 / 0.03
        model['height'] *= 10**((rate - CALIBRATED_RATE) / 1000 * DB_PER_KBIT / 20)
    lower = lower_band_round()
    train_upper_bands(model, collector.run(model, 32, 32000, *SUPER_WIDEBAND_RATES))
    upper = collector.run(model, 32, 32000, *SUPER_WIDEBAND_RATES)
    model['spectrum'] = column_cdfs(np.concatenate([lower['spectrum'], upper['upper_spectrum']]), MODEL_ALPHABETS)


def padded(starts, size):
    return np.append(starts, [FULL] * (size - len(starts)))


def likeliest(cdfs):
    return [np.diff(starts).argmax() for starts in cdfs]


def write_cdfs(source, name, cdfs):
    """Writes all tables as one array, and a pointer to each."""
    storage = 'kAll' + name.removeprefix('VrtcIsac_k').replace('Ptr', '').replace('_ptr', '')
    source.table('uint16_t', storage, np.concatenate(cdfs), 'static ')
    starts = np.cumsum([0] + [len(starts) for starts in cdfs[:-1]])
    source.line(f'const uint16_t* const {name}[{len(cdfs)}] = {{{", ".join(f"{storage} + {i}" for i in starts)}}};')


def write_pitch(source, model):
    source.table('uint16_t', 'VrtcIsac_kQPitchGainCdf', padded(model['pitch_gain'], 256))
    indices = np.array(list(np.ndindex(8, 6, 3))) - [7, 2, 1]
    for i, angles in enumerate(product(indices, PITCH_TRANSFORM).T / 8):
        source.table('int16_t', f'VrtcIsac_kQMeanGain{i + 1}Q12', np.maximum(0, 4096 * np.sin(angles)))
    for name, (step, size, indices) in LAG_SETS.items():
        cdfs = model['lags' + name]
        source.table('uint16_t', f'VrtcIsac_kQPitchLagCdf1{name}', padded(cdfs[0], size))
        for i in range(1, 4):
            source.table('uint16_t', f'VrtcIsac_kQPitchLagCdf{i + 1}{name}', cdfs[i])
            source.table('int16_t', f'VrtcIsac_kQMeanLag{i + 1}{name}', np.array(indices[i]) * step * 2**10)


def write_klt(source, name, klt):
    _, _, mean_bits, level_bits = KLTS[name]
    sizes = np.array([len(levels) for levels in klt['levels']])
    source.table('int16_t', f'VrtcIsac_kKltT1{name}', q15(klt['t1']))
    source.table('int16_t', f'VrtcIsac_kKltT2{name}', q15(klt['t2']))
    for table, values, fraction_bits in [('LpcMeans', klt['means'], mean_bits),
                                         ('QKltLevels', np.concatenate(klt['levels']), level_bits)]:
        kind = 'int32_t' if fraction_bits > 15 else 'int16_t'
        source.table(kind, f'VrtcIsac_k{table}{name}', values * 2**fraction_bits)
    for table, values in [('QuantMin', klt['quant_min']), ('MaxInd', sizes - 1), ('Offset', np.cumsum(sizes) - sizes),
                          ('InitIndex', likeliest(klt['cdfs']))]:
        source.table('uint16_t', f'VrtcIsac_kQKlt{table}{name}', values)
    write_cdfs(source, f'VrtcIsac_kQKltCdfPtr{name}', klt['cdfs'])
    source.table('uint16_t', f'VrtcIsacfix_kCodeLen{name}Q11', np.concatenate([bits(c, 11) for c in klt['cdfs']]))


def write_spectrum_model(source, cdfs):
    write_cdfs(source, 'VrtcIsac_kQArRcCdfPtr', cdfs[:-1])
    write_cdfs(source, 'VrtcIsac_kQGainCdf_ptr', cdfs[-1:])
    middles = (REFLECTION_BOUNDS[:-1] + REFLECTION_BOUNDS[1:]) // 2
    source.table('int16_t', 'kArRcLevels', np.concatenate([-middles[::-1], [0], middles]), 'static ')
    source.line(f'const int16_t* const VrtcIsac_kQArRcLevelsPtr[6] = {{{", ".join(["kArRcLevels"] * 6)}}};')
    source.table('int16_t', 'VrtcIsac_kCos', 512 * np.cos(np.outer(np.arange(1, 7), np.arange(60) + 0.5) * np.pi / 120))


def write_upper_bands(source, model):
    for khz, intra in [(12, 'Intra'), (16, 'Iintra')]:
        shape = model[khz]
        source.table('int32_t', f'VrtcIsac_kMeanLarUb{khz}', shape['mean'] * 2**17)
        source.table('int16_t', f'VrtcIsac_k{intra}VecDecorrMatUb{khz}', q15(shape['intra']))
        source.table('int16_t', f'VrtcIsac_kInterVecDecorrMatUb{khz}', q15(shape['inter']))
        source.table('int32_t', f'VrtcIsac_kLpcShapeLeftRecPointUb{khz}', np.array(shape['left']) * 2**17)
        source.table('uint16_t', f'VrtcIsac_kLpcShapeEntropySearchUb{khz}', likeliest(shape['cdfs']))
        write_cdfs(source, f'VrtcIsac_kLpcShapeCdfMatUb{khz}', shape['cdfs'])
    source.table('int16_t', 'VrtcIsac_kLpcGainDecorrMat', q15(model['upper_gains']['matrix']))
    write_cdfs(source, 'VrtcIsac_kLpcGainCdfMat', model['upper_gains']['cdfs'])


def write_transform(source):
    for i, angles in [(1, np.arange(240) * np.pi / 240), (2, (np.arange(120) + 0.5) * np.pi * 239 / 240)]:
        source.table('int16_t', f'VrtcIsacfix_kCosTab{i}', 2**14 * np.cos(angles))
        source.table('int16_t', f'VrtcIsacfix_kSinTab{i}', 2**14 * np.sin(angles))
    source.table('int16_t', 'kCosTabFfftQ14', 2**14 * np.cos(np.arange(240) * 2 * np.pi / 240))


def write(model):
    source = Source('codecs/isac/format/tables.h', 'isac')
    source.table('uint16_t', 'kBwCdf', (FULL * np.arange(25) + 12) // 24)
    write_pitch(source, model)
    source.table('int16_t', 'kLpcCorrWindow', 2**21 * model['height'] * np.sin(np.pi * (np.arange(256) + 0.5) / 256)**2)
    write_cdfs(source, 'VrtcIsac_kQKltModelCdfPtr', [cdf([10**6, 0, 0])])
    for name in KLTS:
        write_klt(source, name, model[name])
    write_spectrum_model(source, model['spectrum'])
    write_upper_bands(source, model)
    write_transform(source)
    return source
