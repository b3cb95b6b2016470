"""Has synthetic voices speak the phrase, words that sound like it, and sentences."""

import random
import subprocess
import tempfile
from collections import defaultdict
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path

from phrases import ENGLISH, LANGUAGES, PHRASES, SENTENCES, TRIALS, near_misses, sentences

VARIANTS = (
    'adam Alex Alicia Andrea Andy anika Annie antonio aunty belinda benjamin boris caleb david Denis Diogo ed edward '
    'edward2 f1 f2 f3 f4 f5 Gene Gene2 grandpa Henrique Hugo iven iven2 iven3 iven4 Jacky John kaukovalta klatt '
    'klatt2 klatt3 klatt4 Lee linda m1 m2 m3 m4 m5 m6 m7 m8 marcelo Marco Mario Max Michael michel miguel mike Mr '
    'norbert pablo paul pedro quincy rob robert sandro shelby steph steph2 steph3 travis victor Zac'
).split()
FLITE = ['awb', 'rms', 'slt', 'kal16']
FESTIVAL = {
    'kal_diphone': 'en', 'ked_diphone': 'en', 'cmu_us_slt_arctic_hts': 'en', 'lp_diphone': 'it', 'pc_diphone': 'it',
    'czech_dita': 'cs', 'czech_krb': 'cs', 'czech_machac': 'cs', 'czech_ph': 'cs', 'hy_fi_mv_diphone': 'fi',
    'suo_fi_lj_diphone': 'fi', 'msu_ru_nsh_clunits': 'ru', 'upc_ca_ona_hts': 'ca',
}  # fmt: skip
GNUSPEECH = ['male', 'female', 'large_child', 'small_child']
LATIN = ('it', 'fi')
#: Half of the voices that aren't of espeak. Some speakers lent theirs to several.
FIRST = 'awb slt cmu_us_slt_arctic_hts czech_dita czech_krb lp_diphone hy_fi_mv_diphone female large_child'.split()


def run(*command: str | Path) -> None:
    subprocess.run([str(part) for part in command], capture_output=True)


def voices(count: int) -> list[tuple[str, str, str]]:
    """As many picks of engine, voice and language as asked for. Natural voices are few, so each is picked often."""
    engines = random.choices(['espeak', 'foreign', 'flite', 'festival', 'gnuspeech'], [30, 20, 30, 14, 6], k=count)
    picks = {
        'espeak': lambda: ('espeak', random.choice(VARIANTS), random.choice(ENGLISH)),
        'foreign': lambda: ('espeak', random.choice(VARIANTS), random.choice(LANGUAGES)),
        'flite': lambda: ('flite', random.choice(FLITE), 'en'),
        'festival': lambda: ('festival', *random.choice(list(FESTIVAL.items()))),
        'gnuspeech': lambda: ('gnuspeech', random.choice(GNUSPEECH), 'en'),
    }
    return [picks[engine]() for engine in engines]


def speak(packages: Path, engine: str, voice: str, language: str, texts: list[tuple[str, Path]]) -> None:
    """Writes the voice's own sound. Whatever can't be spoken, such as a letter unknown to the voice, gives none."""
    if engine == 'espeak':
        for text, to in texts:
            pitch, speed = random.randint(25, 75), random.randint(130, 200)
            run('espeak-ng', '-v', f'{language}+{voice}', '-p', pitch, '-s', speed, '-w', to, text)
    elif engine == 'flite':
        for text, to in texts:
            pitch = ['--setf', f'int_f0_target_mean={random.randint(85, 240)}']
            spread = ['--setf', f'int_f0_target_stddev={random.randint(10, 50)}']
            run('flite', '-voice', voice, *pitch, *spread, '-t', text, '-o', to)
    elif engine == 'festival':
        lines = [f'(voice_{voice})']
        for text, to in texts:
            words = text.replace('\\', '').replace('"', '')
            lines.append(f'(unwind-protect (utt.save.wave (utt.synth (Utterance Text "{words}")) "{to}") nil)')
        with tempfile.NamedTemporaryFile(suffix='.scm') as script:
            encoding = 'latin-1' if language in LATIN else 'utf-8'
            Path(script.name).write_text('\n'.join(lines), encoding, 'replace')
            run('festival', '-b', script.name)
    else:
        parts = [part for text, to in texts for part in (text, to)]
        run('node', Path(__file__).with_name('gnuspeech.mjs'), packages, voice, *parts)


def speak_all(jobs: list[tuple[tuple[str, str, str], str]], folder: Path, packages: Path, threads: int) -> None:
    """Speaks each text at a speed and pitch of its own, as 16 kHz without silence around it."""
    folder.mkdir(parents=True, exist_ok=True)
    batches = defaultdict(list)
    for number, (voice, text) in enumerate(jobs):
        to = folder / f'{number:05}.{".".join(voice)}.wav'
        if not to.exists():
            batches[voice].append((text, to))

    def work(batch) -> None:
        voice, texts = batch
        raws = [(text, to.with_suffix('.raw.wav')) for text, to in texts]
        speak(packages, *voice, raws)
        for (_, raw), (_, to) in zip(raws, texts):
            if not raw.exists():
                continue
            cut = ['silence', '1', '0.01', '0.5%', 'reverse']
            change = ['pitch', round(random.gauss(0, 120)), 'tempo', '-s', round(random.uniform(0.8, 1.3), 2)]
            run('sox', '-D', raw, '-r', 16000, '-c', 1, '-b', 16, to, 'norm', '-6', *cut, *cut, *change)
            raw.unlink()

    pieces = [(voice, texts[at : at + 25]) for voice, texts in batches.items() for at in range(0, len(texts), 25)]
    random.shuffle(pieces)
    with ThreadPoolExecutor(threads) as pool:
        list(pool.map(work, pieces))


def half_of(path: Path) -> int:
    """The net is trained with one half of the voices to be measured with the other. Nobody has a voice in both."""
    _, engine, voice, *_ = path.name.split('.')
    return VARIANTS.index(voice) % 2 if engine == 'espeak' else int(voice not in FIRST)


def written(phrase: str, language: str) -> str:
    spelled = PHRASES[phrase]
    return spelled.get(language, spelled['en']) + random.choice(['', '', '.', '!', '?', ','])


def phrases(phrase: str, count: int) -> list:
    return [(voice, written(phrase, voice[2])) for voice in voices(count)]


def misses(phrase: str, count: int) -> list:
    """Words that only sound alike in English need voices that speak it."""
    english = [voice for voice in voices(count * 3) if voice[2].startswith('en')]
    return list(zip(english, near_misses(phrase, count)))


def read_aloud(count: int) -> list:
    texts = {language: sentences(language, count) for language in SENTENCES}
    spoken = []
    for engine, voice, language in voices(count):
        known = language if language in texts else 'en'
        if known == language or engine == 'espeak':
            spoken.append(((engine, voice, language if known == language else 'en-us'), random.choice(texts[known])))
    return spoken


def trial(phrase: str, name: str, count: int) -> list:
    """Words that come close to the phrase, by any English voice, or the phrase as people of a country say it."""
    if language := TRIALS[name]:
        return [(('espeak', voice, language), written(phrase, language)) for voice in random.sample(VARIANTS, count)]
    english = [voice for voice in voices(count * 5) if voice[2].startswith('en')]
    return [(voice, name) for voice in english[:count]]
