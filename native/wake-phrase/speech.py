"""Real people's speech from Debian's packages, as 16 kHz: what the phrase must not be heard in."""

import struct
import subprocess
from collections.abc import Iterable
from concurrent.futures import ProcessPoolExecutor
from functools import partial
from pathlib import Path

import numpy as np

ASTERISK = Path('/usr/share/asterisk/sounds')
FILLETS = Path('/usr/share/games/fillets-ng/sound')
QUEEN = Path('/usr/share/scummvm/flight-of-the-amazon-queen/queen.1c')
SKY = Path('/usr/share/scummvm/beneath-a-steel-sky')
RUSSIAN = Path('/usr/share/festival/voices/russian/msu_ru_nsh_clunits')


def decode(data: bytes, *options: str) -> np.ndarray:
    command = ['ffmpeg', '-v', 'quiet', *options, '-i', '-', '-f', 's16le', '-ac', '1', '-ar', '16000', '-']
    return np.frombuffer(subprocess.run(command, input=data, capture_output=True).stdout, np.int16)


def files(paths: Iterable[Path]) -> np.ndarray:
    listed = '\n'.join(f"file 'file:{path}'" for path in sorted(paths))
    return decode(listed.encode(), '-f', 'concat', '-safe', '0', '-protocol_whitelist', 'file,pipe')


def queen() -> np.ndarray:
    """The dialogue of a game: MP3s, one after another in one file."""
    data = QUEEN.read_bytes()
    (count,) = struct.unpack('>H', data[13:15])
    parts = []
    for at in range(15, 15 + 21 * count, 21):
        name, _, start, length = struct.unpack('>12sBII', data[at : at + 21])
        if b'.SB' in name:
            parts.append(data[start : start + length])
    return np.concatenate([decode(b''.join(parts[at : at + 50]), '-f', 'mp3') for at in range(0, len(parts), 50)])


class Packed:
    """Unpacks the method 1 of Rob Northen, in which another game keeps its dialogue."""

    def __init__(self, data: bytes):
        self.data, self.at, self.bits, self.held = data, 18, 0, 0

    def take(self, count: int) -> int:
        while self.held < count:
            self.bits |= int.from_bytes(self.data[self.at : self.at + 2], 'little') << self.held
            self.at += 2
            self.held += 16
        value = self.bits & ((1 << count) - 1)
        self.bits >>= count
        self.held -= count
        return value

    def table(self) -> dict[tuple[int, int], int]:
        """Codes by length and value, as they come from the stream: lowest bit first."""
        lengths = [self.take(4) for _ in range(self.take(5))]
        codes, code = {}, 0
        for length in range(1, 17):
            for number, own in enumerate(lengths):
                if own == length:
                    codes[length, int(f'{code:0{length}b}'[::-1], 2)] = number
                    code += 1
            code <<= 1
        return codes

    def number(self, codes: dict[tuple[int, int], int]) -> int:
        value = 0
        for length in range(1, 17):
            value |= self.take(1) << (length - 1)
            if (length, value) in codes:
                number = codes[length, value]
                return number if number < 2 else (1 << (number - 1)) + self.take(number - 1)
        raise ValueError('damaged')

    def unpack(self) -> bytes:
        out = bytearray()
        blocks = self.data[17]
        self.take(2)
        for _ in range(blocks):
            plain, back, long = self.table(), self.table(), self.table()
            for left in range(self.take(16), 0, -1):
                count = self.number(plain)
                if count:
                    out += self.data[self.at : self.at + count]
                    self.at += count
                if left > 1:
                    offset, length = self.number(back) + 1, self.number(long) + 2
                    for _ in range(length):
                        out.append(out[-offset])
        return bytes(out)


def unpack(data: bytes) -> bytes:
    return Packed(data).unpack()


def sky() -> np.ndarray:
    """The dialogue of another game: packed pieces with 11,025 samples a second, 8 bits each."""
    index, data = (SKY / 'sky.dnr').read_bytes(), (SKY / 'sky.dsk').read_bytes()
    packed = []
    for at in range(4, len(index), 8):
        number, start, size = (int.from_bytes(index[at + a : at + b], 'little') for a, b in ((0, 2), (2, 5), (5, 8)))
        start = (start & 0x7FFFFF) * (16 if start >> 23 else 1)
        if 50_000 <= number < 60_000 and data[start + 22 : start + 26] == b'RNC\1':
            packed.append(data[start + 22 : start + (size & 0x3FFFFF)])
    with ProcessPoolExecutor(4) as pool:
        return decode(b''.join(pool.map(unpack, packed, chunksize=50)), '-f', 'u8', '-ar', '11025')


def asterisk(language: str) -> np.ndarray:
    paths = sorted(ASTERISK.glob(f'{language}_*/**/*.g722'))
    return decode(b''.join(path.read_bytes() for path in paths), '-f', 'g722')


SOURCES = {
    'queen': queen,
    'sky': sky,
    **{f'asterisk-{language}': partial(asterisk, language) for language in ('en', 'es', 'fr', 'it', 'ru')},
    'fillets-cs': lambda: files(FILLETS.glob('*/cs/*.ogg')),
    'fillets-nl': lambda: files(FILLETS.glob('*/nl/*.ogg')),
    'russian': lambda: files(RUSSIAN.glob('wav/*.wav')),
}


#: The net is trained with one half to be measured with the other. No game nor announcer is in both.
HALVES = [
    ['queen', 'asterisk-en', 'asterisk-fr', 'fillets-nl'],
    ['sky', 'asterisk-es', 'asterisk-it', 'asterisk-ru', 'fillets-cs', 'russian'],
]


def read_speech(name: str) -> np.ndarray:
    return SOURCES[name]()
