"""G.722.1C's tables. The prefix codes decide which categories the encoder takes, and so what they are counted on:
training goes round a few times."""

import numpy as np

import prefix_codes
from probabilities import count
from source import Source

ROUNDS = 3
BIT_RATES = [24000, 32000, 48000]
POWERS = np.arange(-15, 25)
POWER_STEPS = np.arange(-16, 16)
REGION = 20
MAX_WORD_BITS = 16
STEPS = 0.15 * 2**(2 * np.arange(7) / 3)  # in the region's level
DEAD_ZONE = 0.4
MAX_BIN = [36, 19, 12, 7, 5, 3, 2]
DIMENSIONS = [2, 2, 2, 2, 2, 5, 5]
NOISE = [0, 0, 0, 0, 0, 0.25, 0.25, 0.7]  # in place of a zero
UNIT = 4096  # of collect.cc and of the centroids


def learn_category(category, magnitudes, values):
    """Trains a category on regions, one in each row. `values` are whole numbers, so all sums are exact."""
    base, dimension = MAX_BIN[category] + 1, DIMENSIONS[category]
    symbols = magnitudes.reshape(-1, dimension) @ base**np.arange(dimension)[::-1]
    lengths = prefix_codes.word_lengths(count(symbols, base**dimension), MAX_WORD_BITS)
    # One value in the middle of each cell stands in for those never seen.
    middles = np.round((np.arange(base) + 0.5 - DEAD_ZONE) * STEPS[category] * UNIT)
    centroids = (np.bincount(magnitudes.ravel(), values.ravel(), base) + middles) / (count(magnitudes, base) + 1)
    return {'lengths': lengths, 'centroids': centroids,
            'bits': (lengths[symbols].sum() + np.count_nonzero(magnitudes)) / len(magnitudes)}


def start():
    values = np.abs(np.random.default_rng(1).standard_normal((5000, REGION)))
    magnitudes = [np.minimum((values / step + DEAD_ZONE).astype(int), limit) for step, limit in zip(STEPS, MAX_BIN)]
    return {'power_lengths': prefix_codes.word_lengths(1e5 * 0.5**np.abs(POWER_STEPS), MAX_WORD_BITS),
            'categories': [learn_category(c, m, np.round(values * UNIT)) for c, m in enumerate(magnitudes)]}


def train(model, collector):
    for _ in range(ROUNDS):
        runs = [collector.run(model, 32, rate) for rate in BIT_RATES]

        def rows(name):
            return np.concatenate([run[name] for run in runs if name in run]).astype(np.int64)

        model['power_lengths'] = prefix_codes.word_lengths(count(rows('power_steps'), len(POWER_STEPS)), MAX_WORD_BITS)
        model['categories'] = [learn_category(c, *np.split(rows(f'category{c}'), 2, 1)) for c in range(len(STEPS))]


def write_transform(out, name, length, prefix):
    def rotations(table, angles, radius=1):
        pairs = np.stack([np.cos(angles), -np.sin(angles)], 1) * radius * 2**30
        out.line(f'static const Complex {table}[] = {out.numbers(pairs, None)};')

    window = np.sin(np.pi * (np.arange(length) + 0.5) / (2 * length))
    out.table('int16_t', f'{prefix}samples_to_rmlt_window', np.minimum(window * 32768, 32767), 'static ')
    points = np.arange(length // 2)
    rotations(f'{prefix}rotation', np.pi * (points + 1 / 8) / length, (2 / length)**0.25)
    rotations(f'{prefix}roots', 2 * np.pi * points / len(points))
    out.line(f'const TransformTables {name} = {{{prefix}samples_to_rmlt_window, {prefix}rotation, {prefix}roots}};')


def write_code(out, names, lengths, scope=''):
    out.table('uint8_t', names[0], lengths, scope)
    out.table('uint16_t', names[1], prefix_codes.words(lengths), scope)
    out.table('int16_t', names[2], prefix_codes.decoder_tree(lengths), scope)


def write(model):
    out = Source('codecs/g7221c/tables.h', 'g7221c')
    write_transform(out, 'kTransform14kHz', 640, 'max_')
    write_transform(out, 'kTransform7kHz', 320, '')
    levels = 2**((POWERS + 10) / 2)
    out.table('int32_t', 'int_region_standard_deviation_table', levels * 2**12)
    out.table('int32_t', 'standard_deviation_inverse_table', 2**28 / levels)
    write_code(out, [f'differential_region_power_{part}' for part in ('bits', 'codes', 'decoder_tree')],
               model['power_lengths'])

    categories = model['categories']
    out.table('int16_t', 'step_size_inverse_table', 2**12 / STEPS)
    out.table('int16_t', 'int_dead_zone', np.full(len(STEPS), DEAD_ZONE * 2**15))
    out.table('int16_t', 'max_bin', MAX_BIN)
    out.table('int32_t', 'max_bin_plus_one_inverse', np.ceil(2**16 / np.add(MAX_BIN, 1)))
    out.table('int16_t', 'vector_dimension', DIMENSIONS)
    out.table('int16_t', 'expected_bits_table', [category['bits'] for category in categories] + [0])
    kinds = {'bitcount': 'std::span<const uint8_t>', 'code': 'std::span<const uint16_t>', 'decoder': 'TreeNode* const'}
    for c, category in enumerate(categories):
        write_code(out, [f'{part}_table_{c}' for part in kinds], category['lengths'], 'static ')
    for part, kind in kinds.items():
        tables = ', '.join(f'{part}_table_{c}' for c in range(len(categories)))
        out.line(f'const {kind} table_of_{part}_tables[{len(categories)}] = {{{tables}}};')

    centroids = np.zeros((len(NOISE), max(MAX_BIN) + 1))
    for row, category in zip(centroids, categories):
        row[:len(category['centroids'])] = category['centroids']
    centroids[:, 0] = np.multiply(NOISE, UNIT)
    out.table('int16_t', 'mlt_quant_centroid', centroids)
    return out
