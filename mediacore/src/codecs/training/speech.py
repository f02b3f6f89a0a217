"""The speech that tables are trained on: sentences of two women and a man from Debian's asterisk-core-sounds-*-g722,
and letters and syllables in many languages from klettres-data. A fifth of the speakers stays out, to measure on."""

import hashlib
import shutil
import subprocess
import tempfile
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path

import numpy as np

SOUNDS = Path('/usr/share/asterisk/sounds')
SENTENCES = {'allison': 'en_US_f_Allison', 'ivrvoice': 'ru_RU_f_IvrvoiceRU', 'carlo': 'it_IT_m_Carlo',
             'june': 'fr_CA_f_June'}
LETTERS = Path('/usr/share/klettres')
HELD_OUT = ['da', 'fr', 'hu', 'it', 'june']
CLIPS_OF_LETTERS = 110
SECONDS_OF_SENTENCES = 400
SECONDS_OF_LETTERS = 80
KHZ = [8, 12, 16, 32, 48]
MAX_KHZ_OF_SENTENCES = 16  # they end at 7 kHz
CLIPS_AT_ONCE = 20


def speakers():
    """Name and clips of each, in a fixed order."""
    result = {name: sorted((SOUNDS / folder).glob('*.g722')) for name, folder in SENTENCES.items()}
    for folder in sorted(LETTERS.iterdir()):
        if clips := sorted(folder.rglob('*.ogg')):
            result[folder.name] = clips[::max(1, len(clips) // CLIPS_OF_LETTERS)]
    return result


def read_clips(clips, rates):
    """For each clip its samples by rate. With the processor's vector instructions ffmpeg would give other samples."""
    with tempfile.TemporaryDirectory() as scratch:
        command = ['ffmpeg', '-nostdin', '-v', 'error', '-cpuflags', '0', '-filter_threads', '1']
        for clip in clips:
            command += ['-f', clip.suffix[1:], '-i', clip]
        for i in range(len(clips)):
            for khz in rates:
                command += ['-map', f'{i}:a', '-ac', '1', '-ar', f'{khz}000', '-f', 's16le', f'{scratch}/{i}.{khz}']
        subprocess.run(command, check=True)
        return [{khz: np.fromfile(f'{scratch}/{i}.{khz}', np.int16) for khz in rates} for i in range(len(clips))]


def recording(clips, khz, random):
    """The clips one after the other, each at a level of its own, with short pauses and a little noise."""
    parts = []
    for clip in clips:
        signal = clip[khz].astype(np.int64)
        level = 10**(random.uniform(-32, -14) / 20) * 32768
        if len(signal) < 200 * khz or np.abs(signal).max() < 300:
            continue
        loudest = np.sort(signal**2)[-len(signal) // 3:]
        loud = np.sqrt(loudest.sum() / len(loudest))
        parts += [signal * min(level / loud, 32000 / np.abs(signal).max()), np.zeros(100 * khz)]
    joined = np.concatenate(parts)
    noise = 10**random.uniform(0, 1)
    return np.clip(np.round(joined + noise * random.standard_normal(len(joined))), -32768, 32767).astype(np.int16)


def whole_clips():
    """The English and the Russian sentences and all letters, one after the other as they are, at 16 kHz."""
    folders = [SOUNDS / SENTENCES['allison'], SOUNDS / SENTENCES['ivrvoice'], LETTERS]
    files = (file for folder in folders for file in folder.rglob('*'))
    clips = sorted((file for file in files if file.suffix in ('.g722', '.ogg')), key=str)
    batches = [clips[start:start + CLIPS_AT_ONCE] for start in range(0, len(clips), CLIPS_AT_ONCE)]
    return b''.join(clip[16].tobytes() for batch in batches for clip in read_clips(batch, [16]))


def prepare_speaker(folder, name, paths):
    seconds = SECONDS_OF_SENTENCES if name in SENTENCES else SECONDS_OF_LETTERS
    rates = [khz for khz in KHZ if name not in SENTENCES or khz <= MAX_KHZ_OF_SENTENCES]
    clips = []
    while len(clips) < len(paths) and sum(len(clip[8]) for clip in clips) < seconds * 8000:
        clips += read_clips(paths[len(clips):len(clips) + CLIPS_AT_ONCE], rates)
    for khz in rates:
        samples = recording(clips, khz, np.random.default_rng(list(name.encode())))
        samples[:seconds * khz * 1000].tofile(folder / ('test' if name in HELD_OUT else 'train') / f'{name}.{khz}.s16')


def training_files(folder, khz):
    return sorted((folder / 'train').glob(f'*.{khz}.s16'))


def prepare(folder, jobs):
    """Writes folder/{train,test}/SPEAKER.KHZ.s16, unless this program has already. Returns a hash of the first."""
    program = Path(__file__).read_bytes()
    stamp = folder / 'made_by'
    if not stamp.exists() or stamp.read_bytes() != program:
        shutil.rmtree(folder, ignore_errors=True)
        for part in ('train', 'test'):
            (folder / part).mkdir(parents=True)
        with ThreadPoolExecutor(jobs) as pool:
            list(pool.map(lambda speaker: prepare_speaker(folder, *speaker), speakers().items()))
        stamp.write_bytes(program)
    digest = hashlib.sha256()
    for khz in KHZ:
        for path in training_files(folder, khz):
            digest.update(path.read_bytes())
    return digest.hexdigest()[:16]
