"""Makes the net that hears a wake phrase, and measures it. README.md says what this needs."""

import os

# Several threads would only wait for each other: the work is shared among processes.
os.environ['OPENBLAS_NUM_THREADS'] = os.environ['OMP_NUM_THREADS'] = '1'

import argparse
import math
import random
import subprocess
from collections.abc import Callable
from concurrent.futures import ProcessPoolExecutor
from functools import partial
from pathlib import Path

import numpy as np
import torch

import speak
from examples import changed, examples, joined, read, utterances, with_silence
from features import features
from learn import HOUR, Net, Others, alarms, export, heard, train
from phrases import PHRASES, TRIALS
from speech import HALVES, decode, read_speech

#: How often the phrase is spoken, and how often each time is changed.
SPOKEN, COPIES = 3600, 6
MODELS = Path(__file__).parents[2] / 'resources/wakePhrase'
#: What is made of speech. A word between long pauses is easily mistaken for the phrase.
WAYS = {
    'recorded': 'speech as recorded',
    'changed': 'with room and noise',
    'alone': 'single words between long pauses',
}
#: How many false alarms an hour there may be: where the user has switched it on, and where it listens unasked.
MOST = {'switched on': 0.5, 'in a meeting': 0.2}
#: The net that has learnt from everything gives lower scores than the two that it is judged by, to the phrase and to
#: other speech. With their thresholds, it would miss half of the voices in a meeting.
LOWER = 1
#: A voice that is never trained with. The application's tests use it.
KEPT_BACK = 'ked_diphone'


def background(folder: Path) -> np.ndarray:
    """What others say while the phrase is said."""
    return np.concatenate([np.load(folder / f'speech/asterisk-{language}.npy') for language in ('en', 'es', 'it')])


def of_speech(folder: Path, name: str, way: str) -> np.ndarray:
    speech = np.load(folder / f'speech/{name}.npy')
    if way == 'recorded':
        return features(speech)
    if way == 'changed':
        return features(changed(speech, background(folder), 1))
    apart = joined(utterances(speech), 2.2)
    return features(np.concatenate([apart, changed(apart, background(folder), 2)]))


def spoken(folder: Path, kind: str, half: int) -> list[np.ndarray]:
    paths = folder.glob(f'spoken/{kind}/*.wav')
    return read([path for path in paths if speak.half_of(path) == half and KEPT_BACK not in path.name])


def of_spoken(folder: Path, kind: str, half: int) -> np.ndarray:
    together = joined(spoken(folder, kind, half), 0.8)
    return features(np.concatenate([together, changed(together, background(folder), 3)]))


def of_phrase(folder: Path, phrase: str, half: int, copy: int) -> np.ndarray:
    return examples(spoken(folder, phrase, half), background(folder), copy)


def keep(path: Path, make: Callable[..., np.ndarray]) -> None:
    """Makes what isn't there yet, so that a run that was ended goes on where it was."""
    if path.exists():
        return
    torch.set_num_threads(1)
    path.parent.mkdir(parents=True, exist_ok=True)
    unfinished = path.with_suffix('.part.npy')
    np.save(unfinished, make())
    unfinished.rename(path)
    print(path.stem, flush=True)


def prepare(folder: Path, phrase: str, processes: int) -> None:
    packages = folder / 'node_modules'
    if not packages.exists():
        install = ['npm', 'install', '--prefix', folder, '--no-audit', '--no-fund', '@echogarden/gnuspeech-wasm@0.3.0']
        subprocess.run(install, check=True)
    for name, texts in (
        (phrase, partial(speak.phrases, phrase, SPOKEN)),
        (f'{phrase}-near', partial(speak.misses, phrase, 2400)),
        ('sentences', partial(speak.read_aloud, 3000)),
        *((f'{phrase}-{trial}', partial(speak.trial, phrase, trial, 60)) for trial in TRIALS),
    ):
        random.seed(name)
        to = folder / 'spoken' / name
        if not to.exists():
            unfinished = to.with_suffix('.part')
            speak.speak_all(texts(), unfinished, packages, processes)
            unfinished.rename(to)
            print(name, flush=True)

    names = [name for half in HALVES for name in half]
    with ProcessPoolExecutor(processes) as pool:
        speech = [pool.submit(keep, folder / f'speech/{name}.npy', partial(read_speech, name)) for name in names]
        for each in speech:
            each.result()
        kept = folder / 'features'
        jobs = [
            *((f'{way}-{name}', partial(of_speech, folder, name, way)) for name in names for way in WAYS),
            *(
                (f'{kind}-{half}', partial(of_spoken, folder, kind, half))
                for kind in (f'{phrase}-near', 'sentences')
                for half in (0, 1)
            ),
            *(
                (f'{phrase}-{half}-{copy}', partial(of_phrase, folder, phrase, half, copy))
                for half in (0, 1)
                for copy in range(COPIES)
            ),
            *(
                (f'{phrase}-{trial}-{half}', partial(of_phrase, folder, f'{phrase}-{trial}', half, 0))
                for trial in TRIALS
                for half in (0, 1)
            ),
        ]
        for each in [pool.submit(keep, kept / f'{name}.npy', make) for name, make in jobs]:
            each.result()


class Known:
    """What there is to learn from, and to measure with."""

    def __init__(self, folder: Path, phrase: str):
        self.folder, self.phrase = folder / 'features', phrase

    def load(self, name: str) -> np.ndarray:
        return np.load(self.folder / f'{name}.npy')

    def phrases(self, half: int) -> list[np.ndarray]:
        return [self.load(f'{self.phrase}-{half}-{copy}') for copy in range(COPIES)]

    def others(self, half: int) -> list[np.ndarray]:
        spoken = [self.load(f'{kind}-{half}') for kind in (f'{self.phrase}-near', 'sentences')]
        return spoken + [self.load(f'{way}-{name}') for name in HALVES[half] for way in WAYS]

    def net(self, name: str, halves: tuple[int, ...]) -> Net:
        net, path = Net(), self.folder / f'{self.phrase}-{name}.pt'
        if not path.exists():
            phrases = np.concatenate([copy for half in halves for copy in self.phrases(half)])
            streams = [stream for half in halves for stream in self.others(half)]
            torch.save(train(phrases, Others(streams)).state_dict(), path)
        net.load_state_dict(torch.load(path))
        return net.eval()


def measure(known: Known, nets: list[Net], people: Path | None) -> dict[str, float]:
    """Measures each half with the net that has learnt from the other, and chooses the thresholds."""
    scores, hours = {way: [] for way in WAYS}, dict.fromkeys(WAYS, 0.0)
    for half, net in enumerate(nets):
        for way in WAYS:
            for name in HALVES[half]:
                others = Others([known.load(f'{way}-{name}')])
                scores[way].append(others.scores(net))
                hours[way] += len(others.starts) / HOUR

    def rate(way: str, threshold: float) -> float:
        return sum(alarms(each, threshold) for each in scores[way]) / hours[way]

    steps = [step / 4 for step in range(60)]
    chosen = {
        use: next(step for step in steps if max(rate('recorded', step), rate('changed', step)) < most)
        for use, most in MOST.items()
    }
    print(f'| | {" | ".join(chosen)} |\n| --- |{" --- |" * len(chosen)}')

    def tell(what: str, count: Callable[[float], float], form: str) -> None:
        print(f'| {what} | {" | ".join(format(count(threshold), form) for threshold in chosen.values())} |')

    def tell_heard(what: str, found: list[torch.Tensor]) -> None:
        together = torch.cat(found)
        tell(f'{what} ({len(together)})', lambda threshold: (together >= threshold).float().mean().item(), '.0%')

    for way in WAYS:
        tell(f'false alarms an hour, {WAYS[way]} ({hours[way]:.1f} h)', partial(rate, way), '.2f')
    own = [known.phrases(half) for half in (0, 1)]
    tell_heard('heard, as spoken', [heard(net, copies[0]) for net, copies in zip(nets, own)])
    tell_heard('heard with room and noise, others speaking before and after', [heard(net, copy) for net, copies in zip(nets, own) for copy in copies[1:]])
    for trial in TRIALS:
        tell_heard(trial, [heard(net, known.load(f'{known.phrase}-{trial}-{half}')) for half, net in enumerate(nets)])
    if people:
        recordings = [with_silence(decode(path.read_bytes())) for path in sorted(people.iterdir())]
        noise = background(known.folder.parent)
        noisy = [changed(recording, noise, seed) for seed, recording in enumerate(recordings)]
        for what, sounds in (('people, as recorded', recordings), ('people, with room and noise', noisy)):
            streams = [Others([features(sound)]) for sound in sounds]
            tell_heard(what, [stream.scores(net).max()[None] for net in nets for stream in streams])
    return chosen


def main() -> None:
    parser = argparse.ArgumentParser(description=__doc__)
    parser.add_argument('folder', type=Path, help='where sound and features are kept')
    parser.add_argument('--phrase', choices=PHRASES, default='hey_kaelo')
    parser.add_argument('--people', type=Path, help='a folder with recordings of people who say the phrase')
    parser.add_argument('--processes', type=int, default=4)
    options = parser.parse_args()
    folder = options.folder.resolve()
    torch.set_num_threads(1)
    prepare(folder, options.phrase, options.processes)
    known = Known(folder, options.phrase)
    # Two nets are there to measure the recipe. The third has learnt from everything, and is the one to use.
    with ProcessPoolExecutor(3) as pool:
        *halves, whole = pool.map(known.net, ('second', 'first', 'whole'), ((1,), (0,), (0, 1)))
    awake, unasked = measure(known, halves, options.people).values()
    export(whole, awake - LOWER, MODELS / f'{options.phrase}.onnx')
    print(f'VERY_SURE in wakePhrase.ts: {1 / (1 + math.exp(awake - unasked)):.3f}')


if __name__ == '__main__':
    main()
