"""Makes examples from what was spoken, as a microphone would hear them."""

from pathlib import Path

import numpy as np
from scipy.io import wavfile

from change import RATE, heard, level, loud, speaker, throat
from features import STEP, features

WINDOW = 16
#: The phrase ends 0.1 to 0.5 seconds before its window does. Each example brings so many windows.
WINDOWS = 5
LENGTH = (25 + WINDOWS - 1) * STEP


def read(paths: list[Path]) -> list[np.ndarray]:
    """What was spoken, without what is too short or too long to be the phrase or a sentence."""
    sounds = (wavfile.read(path)[1].astype(np.float32) for path in sorted(paths))
    return [sound for sound in sounds if len(sound) > 0.3 * RATE]


def with_silence(sound: np.ndarray) -> np.ndarray:
    """A recording in which the phrase can be the first word and the last."""
    rng = np.random.default_rng(0)
    return np.concatenate([rng.normal(0, 3, 2 * RATE), sound, rng.normal(0, 3, RATE)])


def between(speech: np.ndarray, length: int, rng: np.random.Generator) -> np.ndarray:
    start = rng.integers(0, len(speech) - length)
    return speech[start : start + length].astype(np.float32)


def example(phrase: np.ndarray, speech: np.ndarray, rng: np.random.Generator, is_changed: bool) -> np.ndarray:
    """A piece of sound in which the phrase ends half a second before the end. In a third, others speak around it."""
    if is_changed:
        phrase = speaker(phrase, rng)
    phrase = phrase[-LENGTH + RATE // 2 :]
    end = LENGTH - RATE // 2 + int(rng.integers(0, STEP))
    piece = np.zeros(LENGTH, np.float32)
    piece[end - len(phrase) : end] = phrase
    if not is_changed:
        return loud(piece + rng.normal(0, 2, LENGTH), rng)
    if rng.random() < 0.35:
        volume = level(phrase) * rng.uniform(0.3, 1.5)
        before, after = end - len(phrase) - rng.integers(500, 6000), end + rng.integers(500, 6000)
        if before > 0 and rng.random() < 0.7:
            other = between(speech, before, rng)
            piece[:before] += other / level(other) * volume
        if after < LENGTH and rng.random() < 0.5:
            other = between(speech, LENGTH - after, rng)
            piece[after:] += other / level(other) * volume
    return loud(heard(piece, speech, rng), rng)


def examples(phrases: list[np.ndarray], speech: np.ndarray, seed: int) -> np.ndarray:
    """Features of one example for each phrase: phrase, window, 16 steps, 96 numbers. The first seed changes nothing."""
    rng = np.random.default_rng(seed)
    found = [features(example(phrase, speech, rng, seed > 0)) for phrase in phrases]
    return np.stack([[one[at : at + WINDOW] for at in range(WINDOWS)] for one in found])


def changed(sound: np.ndarray, speech: np.ndarray, seed: int) -> np.ndarray:
    """Long speech, changed anew every few seconds."""
    rng = np.random.default_rng(seed)
    parts, at = [], 0
    while at < len(sound):
        length = int(rng.integers(5, 20)) * RATE
        part = throat(sound[at : at + length].astype(np.float32), rng)
        parts.append(loud(heard(part, speech, rng), rng))
        at += length
    return np.concatenate(parts)


def joined(sounds: list[np.ndarray], longest: float) -> np.ndarray:
    """Single utterances, with pauses of up to so many seconds between them."""
    rng = np.random.default_rng(0)
    parts = []
    for sound in sounds:
        parts += [sound, rng.normal(0, rng.uniform(1, 8), int(rng.uniform(0.2, longest) * RATE))]
    return np.concatenate(parts).clip(-32_768, 32_767).astype(np.int16)


def utterances(speech: np.ndarray) -> list[np.ndarray]:
    """What is said between two pauses, if it is about as short as the phrase."""
    hop = RATE // 100
    found = []
    for start in range(0, len(speech), 60 * RATE):
        minute = speech[start : start + 60 * RATE].astype(np.float32)
        steps = minute[: len(minute) // hop * hop].reshape(-1, hop)
        power = np.sqrt((steps**2).mean(1))
        is_loud = power > max(20, np.percentile(power, 95) * 0.06)
        places = np.flatnonzero(is_loud)
        for part in np.split(places, np.flatnonzero(np.diff(places) > 15) + 1):
            if len(part) and 25 <= part[-1] - part[0] <= 150:
                found.append(minute[max(0, part[0] - 3) * hop : (part[-1] + 4) * hop])
    return found
