"""Changes sound into what a microphone hears: another throat, a room, a cheap microphone, noise, loudness."""

import numpy as np
from scipy.fft import irfft, next_fast_len, rfft
from scipy.signal import fftconvolve, resample_poly

RATE = 16_000


def level(sound: np.ndarray) -> float:
    return float(np.sqrt(np.mean(sound.astype(np.float32) ** 2))) + 1e-6


def room(rng: np.random.Generator) -> np.ndarray:
    """The echo of a room: some clear reflections, then many that fade."""
    length = int(RATE * rng.uniform(0.08, 0.6))
    times = np.arange(length) / length
    echo = rng.normal(size=length) * np.exp(-rng.uniform(5, 9) * times)
    echo[: int(RATE * rng.uniform(0.001, 0.01))] = 0
    echo *= rng.uniform(0.1, 0.9) / level(echo) / np.sqrt(length)
    echo[0] = 1
    for _ in range(4):
        echo[rng.integers(20, 600)] += rng.uniform(-0.4, 0.4)
    return echo


def curve(sound: np.ndarray, strength: float, rng: np.random.Generator) -> np.ndarray:
    """Makes some of the frequencies louder, others fainter."""
    length = next_fast_len(len(sound), real=True)
    spectrum = rfft(sound.astype(np.float32), length)
    hertz = np.linspace(0, RATE / 2, len(spectrum), dtype=np.float32)
    gains = np.interp(hertz, RATE / 2 * np.linspace(0, 1, 9) ** 2, rng.normal(0, strength, 9))
    if rng.random() < 0.15:
        gains -= 30 * ((hertz < rng.uniform(100, 350)) | (hertz > rng.uniform(3000, 5000)))
    return irfft(spectrum * 10 ** (gains / 20), length)[: len(sound)]


def noise(length: int, speech: np.ndarray, rng: np.random.Generator) -> np.ndarray:
    """Rushing of any colour, humming, knocking, or people who talk in the background."""
    kind = rng.random()
    if kind < 0.3:
        starts = rng.integers(0, len(speech) - length, rng.integers(3, 8))
        return sum(speech[start : start + length] / level(speech[start : start + length]) for start in starts)
    if kind < 0.4:
        times = np.arange(length) / RATE
        pitch = rng.choice([50, 60, 100, 120]) * rng.uniform(0.99, 1.01)
        return sum(rng.uniform(0, 1 / n) * np.sin(2 * np.pi * pitch * n * times) for n in range(1, 12))
    if kind < 0.5:
        knocks = np.zeros(length)
        knocks[rng.integers(0, length, max(1, length // 4000))] = rng.uniform(0.3, 1)
        return fftconvolve(knocks, rng.normal(size=400) * np.exp(-np.arange(400) / 60))[:length]
    whole = next_fast_len(length, real=True)
    places = np.arange(whole // 2 + 1)
    rushing = (rng.normal(size=len(places)) + 1j * rng.normal(size=len(places))).astype(np.complex64)
    return curve(irfft(rushing / np.maximum(places, 20) ** rng.uniform(0, 1.2), whole)[:length], 4, rng)


def speaker(sound: np.ndarray, rng: np.random.Generator) -> np.ndarray:
    """Another throat, with a melody and a pace of its own."""
    sound = resample_poly(sound, 25, int(rng.integers(20, 32)))
    paces = np.exp(np.interp(np.linspace(0, 1, len(sound)), np.linspace(0, 1, 5), rng.normal(0, 0.1, 5)))
    return np.interp(np.arange(int(paces.sum())), np.cumsum(paces), sound).astype(np.float32)


def throat(sound: np.ndarray, rng: np.random.Generator) -> np.ndarray:
    return resample_poly(sound, 25, int(rng.integers(21, 31)))


def heard(sound: np.ndarray, speech: np.ndarray, rng: np.random.Generator) -> np.ndarray:
    """The sound as it could reach the application. `speech` is what others may say in the background."""
    length = len(sound)
    if rng.random() < 0.6:
        sound = fftconvolve(sound.astype(np.float32), room(rng).astype(np.float32))[:length]
    sound = curve(sound, rng.uniform(0, 6), rng)
    if rng.random() < 0.85:
        other = noise(length, speech, rng)
        sound = sound + other / level(other) * level(sound) * 10 ** (-rng.uniform(3, 35) / 20)
    return sound


def loud(sound: np.ndarray, rng: np.random.Generator) -> np.ndarray:
    peak = 10 ** (-rng.uniform(1, 30) / 20)
    return (sound / (np.abs(sound).max() + 1e-6) * peak * 32_767).astype(np.int16)
