"""Writes tables.cc from a trained model and from the formulas of what isn't trained."""

import numpy as np

import filters
from linear import product
from model import LTP_SIZES, MAX_PULSES, PULSE_LIMITS, RATE_LEVELS
from probabilities import bits, cdf, interval_starts
from source import Source

SNR_Q1 = [16, 22, 28, 34, 40, 46, 52, 64]
HIGHEST_RATE = 100000
BARRED = 32767  # kBarredFilter of tables.h
QUANTIZATION_OFFSETS = [[32, 100], [100, 256]]

# Entries that deployed decoders are known to have.
HIGHBAND_FIRST = [5773, 8765, 14301, 20042, 24103, 26271, 28519, 30521]
HIGHBAND_LAST = [3637, 7277, 10913, 14556, 18203, 21845, 25487, 29124]
HIGHBAND_CORRECTIONS = [
    [588, 296, -411, -121, 821, 199, -185, 14], [-558, -588, 777, 389, -32, -383, 261, -18],
    [-256, -410, 368, 27, 715, 450, -15, 316], [396, 253, -164, -455, -140, -190, -73, -782],
    [-69, 555, 108, -442, -571, 670, 117, 142], [-866, 838, 136, 161, 11, -223, -109, 1],
    [554, 398, 692, 205, 67, -252, -113, 73], [-315, -562, -887, -155, 54, -8, 212, 59],
    [375, 237, -234, 226, 59, 185, 734, 344], [-40, -355, 183, -132, -654, -543, -340, 64],
    [-248, -161, -101, 316, 274, 430, -70, -742], [31, -141, -55, -401, -19, 238, -838, 152],
    [33, -305, 120, 97, -621, 419, 406, -122], [181, -86, -422, 805, -45, -324, -283, 101],
    [-8, 3, 24, 4, 32, -7, -3, -14], [-58, 43, -92, -566, 123, -544, 294, 410]]
HIGHBAND_GAINS = [
    1658512, 20420062, 130903, 306259, 722400, 4232516, 47979, 32866, 1092502, 7686421, 82110, 198188, 469653, 2582819,
    168138, 12105, 1342746, 11515571, 104581, 247503, 584032, 3282283, 39081, 26346, 889628, 5581630, 63974, 151479,
    378029, 2060202, 66201120, 11170]
BAND_SPLIT = [2, -7, -7, 18, 15, -39, -25, 75, 35, -130, -41, 212, 38, -327, -17, 483, -32, -689, 124, 956, -283, -1307,
              543, 1780, -973, -2467, 1733, 3633, -3339, -6409, 9059, 30153]


def contours(count, slopes, curves):
    """Bends of the pitch over a frame, the flat one in the middle and the others the further out the more they bend."""
    time = np.arange(4) - 1.5
    shapes = {}
    for slope in slopes:
        for curve in curves:
            shape = tuple(int(round(x)) for x in slope * time + curve * (time**2 - 1.25))
            shapes[shape] = min(abs(slope) + 3 * abs(curve), shapes.get(shape, 99))
    order = sorted(shapes, key=lambda s: (shapes[s], s))[:count]
    table = [None] * count
    middle = count // 2
    for i, shape in enumerate(order):
        table[middle + (i + 1) // 2 * (1 if i % 2 == 0 else -1)] = shape
    return np.array(table).T, np.array(order).T


def write_symbols(out, model):
    for name, counts in model['counts'].items():
        rows = np.atleast_2d(counts)
        starts = np.array([cdf(row) for row in rows])
        out.table('uint16_t', f'OQTA_{name}_CDF', starts if counts.ndim == 2 else starts[0])
        if name in ('rate_levels', 'pulses_per_block'):
            out.table('int16_t', f'OQTA_{name}_BITS_Q6', [bits(row, 6) for row in starts[:RATE_LEVELS]])
    out.table('uint8_t', 'OQTA_max_pulses_table', PULSE_LIMITS)
    for table, rows in enumerate(model['shell']):
        out.table('uint16_t', f'OQTA_shell_code_table{table}', np.concatenate([interval_starts(row) for row in rows]))
    out.table('uint16_t', 'OQTA_sign_CDF', [cdf(row)[1] for row in model['signs']])
    out.table('int16_t', 'OQTA_Quantization_Offsets_Q10', QUANTIZATION_OFFSETS)


def write_lsf(out, model):
    for name in ('CB0_10', 'CB1_10', 'CB0_16', 'CB1_16'):
        codebook = model[name]
        parts = []
        for i, stage in enumerate(codebook['stages']):
            prefix = f'OQTA_NLSF_{name}_stage{i}'
            starts = cdf(stage['counts'])
            out.table('int16_t', f'{prefix}_Q15', np.clip(stage['vectors'], -32000, 32700).ravel(), 'static ')
            out.table('int16_t', f'{prefix}_rates_Q5', bits(starts, 5), 'static ')
            out.table('uint16_t', f'{prefix}_CDF', starts, 'static ')
            parts.append(f'{{{prefix}_Q15, {prefix}_rates_Q5, {prefix}_CDF}}')
        out.line(f'static const NlsfStage OQTA_NLSF_{name}_stages[] = {{{", ".join(parts)}}};')
        out.table('int32_t', f'OQTA_NLSF_{name}_min_distance_Q15', codebook['min_distance'], 'static ')
        out.line(f'const NlsfCodebook OQTA_NLSF_{name} = {{{name[-2:]}, OQTA_NLSF_{name}_stages, '
                 f'OQTA_NLSF_{name}_min_distance_Q15}};')
    out.table('int32_t', 'OQTA_LSFCosTab_FIX_Q12', 8192 * np.cos(np.pi * np.arange(129) / 128))


def amplifies(taps):
    """Whether each filter makes any frequency louder. There, what a lost frame leaves in the decoder would grow with
    each period of a held note."""
    angles = np.outer(np.arange(taps.shape[1]), np.linspace(0, np.pi, 500))
    return (product(taps, np.cos(angles))**2 + product(taps, np.sin(angles))**2).max(1) > 1


def write_pitch(out, model):
    stage3, _ = contours(34, np.arange(-16, 17) / 4, np.arange(-4, 5) / 4)
    _, stage2 = contours(11, np.arange(-8, 9) / 4, np.arange(-2, 3) / 2)
    sizes = [12, 20, 34]
    offsets = [17 - size // 2 for size in sizes]
    ranges = [[[stage3[k, o:o + s].min() - 2, stage3[k, o:o + s].max() + 2] for k in range(4)]
              for o, s in zip(offsets, sizes)]
    out.table('int16_t', 'OQTA_CB_lags_stage2', stage2)
    out.table('int16_t', 'OQTA_CB_lags_stage3', stage3)
    out.table('int16_t', 'OQTA_cbk_sizes_stage3', sizes)
    out.table('int16_t', 'OQTA_cbk_offsets_stage3', offsets)
    out.table('int16_t', 'OQTA_Lag_range_stage3', ranges)

    for kind, suffix in (('int16_t', 'vq'), ('int16_t', 'BITS_Q6'), ('uint16_t', 'CDF')):
        for i, codebook in enumerate(model['LTP']):
            starts = cdf(codebook['counts'])
            barred = model['bars_amplifiers'] & amplifies(codebook['vectors'])
            costs = np.where(barred, BARRED, bits(starts, 6))
            values = {'vq': codebook['vectors'].ravel() * 16384, 'BITS_Q6': costs, 'CDF': starts}[suffix]
            out.table(kind, f'OQTA_LTP_gain_{suffix}_{i}', values, 'static ')
    for name, kind, suffix in (('OQTA_LTP_vq_ptrs_Q14', 'int16_t', 'vq'),
                               ('OQTA_LTP_gain_BITS_Q6_ptrs', 'int16_t', 'BITS_Q6'),
                               ('OQTA_LTP_gain_CDF_ptrs', 'uint16_t', 'CDF')):
        parts = ', '.join(f'OQTA_LTP_gain_{suffix}_{i}' for i in range(3))
        out.line(f'const std::span<const {kind}> {name}[3] = {{{parts}}};')
    out.table('int', 'OQTA_LTP_vq_sizes', LTP_SIZES)
    out.table('int32_t', 'OQTA_LTP_gain_middle_avg_RD_Q14', model['LTP_middle_RD'] * 16384)
    out.table('int16_t', 'OQTA_LTPScales_table_Q14', [15565, 11469, 8192])


def write_rates(out, model):
    for name, rates in model['rates'].items():
        out.table('int32_t', f'OQTA_TargetRate_table_{name}', [*np.round(rates[:-1] / 100) * 100, HIGHEST_RATE])
    out.table('int32_t', 'OQTA_SNR_table_Q1', SNR_Q1)


def write_filters(out):
    for khz in (8, 12, 16, 24):
        b, a = filters.butterworth(2 * np.pi * 65 / (khz * 1000), high_pass=True)
        out.table('int16_t', f'OQTA_Dec_B_HP_{khz}', b * 8192)
        out.table('int16_t', f'OQTA_Dec_A_HP_{khz}', a[1:] * 8192)
    sections = filters.chebyshev(6, np.pi * 8.0 / 12, 40, high_pass=True)
    out.table('int16_t', 'OQTA_SWB_detect_B_HP_Q13', [b * 8192 for b, _ in sections])
    out.table('int16_t', 'OQTA_SWB_detect_A_HP_Q13', [a[1:] * 8192 for _, a in sections])
    transition = [filters.butterworth(np.pi * edge) for edge in (0.98, 0.9, 0.82, 0.74, 0.66)]
    out.table('int32_t', 'OQTA_Transition_LP_B_Q28', [b * 2**28 for b, _ in transition])
    out.table('int32_t', 'OQTA_Transition_LP_A_Q28', [a[1:] * 2**28 for _, a in transition])
    out.table('int32_t', 'freq_table_Q16', 65536 * np.pi / (np.arange(16, 121, 4) + 1))
    sigmoid = 1 / (1 + np.exp(-np.arange(7.0)))
    out.table('int32_t', 'sigm_value_Q15', sigmoid[:6] * 32768)
    out.table('int32_t', 'sigm_slope_Q10', np.diff(sigmoid) * 1024)


def write_resampler(out):
    (undelayed,), (delayed,) = filters.half_band_pair(1, 0.62 * np.pi)
    for name, value in (('down2_0', undelayed), ('down2_1', delayed), ('up2_lq_0', undelayed), ('up2_lq_1', delayed)):
        out.table('int32_t', f'OQTA_resampler_{name}', value * 65536)
    notch = 0.6
    undelayed, delayed = filters.half_band_pair(2, 0.56 * np.pi, notch)
    out.table('int32_t', 'OQTA_resampler_up2_hq_0', undelayed * 65536)
    out.table('int32_t', 'OQTA_resampler_up2_hq_1', delayed * 65536)
    out.table('int32_t', 'OQTA_resampler_up2_hq_notch', notch * 65536)
    for name, cutoff, fractions, taps in (('3_4', 3 / 4, 3, 16), ('2_3', 2 / 3, 2, 16), ('1_2', 1 / 2, 1, 16),
                                          ('3_8', 3 / 8, 3, 16), ('1_3', 1 / 3, 1, 16), ('2_3', 2 / 3, 2, 4),
                                          ('1_3', 1 / 3, 1, 6)):
        ar, phases = filters.shaped_fir(np.pi * cutoff, fractions, taps)
        suffix = '' if taps == 16 else '_LQ'
        out.table('int16_t', f'OQTA_Resampler_{name}_COEFS{suffix}',
                  np.concatenate([ar, phases.ravel()]) * 16384)
    for rate in (320, 240, 160, 120, 80):
        sections = filters.chebyshev(4, np.pi * rate / 441 * 1.05, 40)
        gain = np.prod([b[0] for b, _ in sections])
        shapes = [[b[1] / b[0], -a[1], -a[2]] for b, a in sections]
        out.table('int16_t', f'OQTA_Resampler_{rate}_441_ARMA4_COEFS',
                  [*np.clip(np.ravel(shapes) * 16384, -32768, 32767), gain * 32768])
    out.table('int16_t', 'OQTA_resampler_frac_FIR_144', filters.interpolator(144) * 32767)


def write_highband(out, model):
    out.table('int16_t', 'h0', BAND_SPLIT + BAND_SPLIT[::-1])
    codebook = np.round(model['highband']).astype(int)
    codebook[0] = HIGHBAND_FIRST
    codebook[-1] = HIGHBAND_LAST
    out.table('int32_t', 'highband_lsp_cdbk1_fix', codebook)
    out.table('int32_t', 'highband_lsp_cdbk2_fix', HIGHBAND_CORRECTIONS)
    out.table('int32_t', 'highband_gain_cdbk_fix', HIGHBAND_GAINS)


def write_tables(model):
    out = Source('codecs/oqta/tables.h', 'oqta')
    write_symbols(out, model)
    write_lsf(out, model)
    write_pitch(out, model)
    write_rates(out, model)
    write_filters(out)
    write_resampler(out)
    write_highband(out, model)
    return out
