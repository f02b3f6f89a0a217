"""The speech that tables are trained on, from Debian's asterisk-core-sounds-en-g722, -ru-g722 (sentences) and
klettres-data (letters and syllables in many languages). A fifth of the speakers stays out, to measure on."""

import subprocess
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path

import numpy as np

SENTENCES = {'allison': '/usr/share/asterisk/sounds/en_US_f_Allison', 'ivrvoice': '/usr/share/asterisk/sounds/ru_RU_f_IvrvoiceRU'}
LETTERS = Path('/usr/share/klettres')
HELD_OUT = ['da', 'fr', 'hu', 'it']
CLIPS_PER_SPEAKER = 110
MAX_SECONDS = {'allison': 400, 'ivrvoice': 400}  # of the others 80


def read_clip(path, rate):
    source = ['-f', 'g722'] if path.suffix == '.g722' else []
    command = ['ffmpeg', '-v', 'error', *source, '-i', str(path), '-ac', '1', '-ar', str(rate), '-f', 's16le', '-']
    return np.frombuffer(subprocess.run(command, stdout=subprocess.PIPE, check=False).stdout, np.int16)


def speakers():
    """Name and clips of each, in a fixed order."""
    result = {name: sorted(Path(folder).glob('*.g722')) for name, folder in SENTENCES.items()}
    for folder in sorted(LETTERS.iterdir()):
        clips = sorted(folder.rglob('*.ogg'))
        if clips:
            result[folder.name] = clips[::max(1, len(clips) // CLIPS_PER_SPEAKER)]
    return result


def recording(clips, rate, random):
    """The clips one after the other, each at a level of its own, with short pauses and a little noise."""
    with ThreadPoolExecutor() as pool:
        signals = list(pool.map(lambda clip: read_clip(clip, rate).astype(float), clips))
    parts = []
    for signal in signals:
        if len(signal) < rate // 5 or np.abs(signal).max() < 300:
            continue
        loud = np.sort(signal**2)[-len(signal) // 3:].mean()**0.5
        level = 10**(random.uniform(-32, -14) / 20) * 32768
        parts += [signal * min(level / loud, 32000 / np.abs(signal).max()), np.zeros(rate // 10)]
    joined = np.concatenate(parts)
    joined += random.standard_normal(len(joined)) * 10**random.uniform(0, 1)
    return np.clip(np.round(joined), -32768, 32767).astype(np.int16)


def prepare(folder):
    """Writes folder/{train,test}/SPEAKER.RATE.s16 at 8, 12, 16 and 32 kHz (the last one of the letters alone: the
    sentences end at 7 kHz)."""
    for name, clips in speakers().items():
        part = folder / ('test' if name in HELD_OUT else 'train')
        part.mkdir(parents=True, exist_ok=True)
        for rate in (8000, 12000, 16000, 32000):
            path = part / f'{name}.{rate // 1000}.s16'
            if not path.exists() and not (rate == 32000 and name in SENTENCES):
                samples = recording(clips, rate, np.random.default_rng(len(name) + ord(name[0])))
                samples[:MAX_SECONDS.get(name, 80) * rate].tofile(path)
