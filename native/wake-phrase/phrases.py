"""What is spoken: the phrase in the spelling of each language, words that sound like it, and sentences."""

import random
import re
from difflib import SequenceMatcher
from pathlib import Path

ENGLISH = ['en-us', 'en-us', 'en-gb', 'en-gb-x-rp', 'en-gb-scotland', 'en-029', 'en-us-nyc']

PHRASES = {
    'hey_kaelo': {
        'sounds': 'k ey l ow',
        'en': 'hey kaylow', 'de': 'hej kejlo', 'fr-fr': 'hé queillo', 'es': 'jei queilo', 'es-419': 'jei queilo',
        'it': 'ehi cheilo', 'pt': 'rei queilo', 'pt-br': 'rei queilou', 'nl': 'heej keelo', 'sv': 'hej kejlå',
        'pl': 'hej kejlo', 'cs': 'hej kejlo', 'sk': 'hej kejlo', 'fi': 'hei keilo', 'hu': 'héj kéjló',
        'tr': 'hey keylo', 'ru': 'хей кейло', 'uk': 'хей кейло', 'hi': 'हे केलो', 'ca': 'hei queilo',
        'hr': 'hej kejlo',
    },
    'hey_chatterbox': {
        'sounds': 'ch ae t er b aa k s',
        'en': 'hey chatterbox', 'de': 'hej tschätterbox', 'fr-fr': 'hé tchateurboxe', 'es': 'jei chaterbox',
        'es-419': 'jei chaterbox', 'it': 'ehi ciatterbox', 'pt': 'rei tchaterbox', 'pt-br': 'rei tchaterbox',
        'nl': 'heej tsjetterboks', 'sv': 'hej tjätterbox', 'pl': 'hej czaterboks', 'cs': 'hej četrboks',
        'sk': 'hej četrboks', 'fi': 'hei tsätterboks', 'hu': 'héj cseterboksz', 'tr': 'hey çeterboks',
        'ru': 'хей чаттербокс', 'uk': 'хей чатербокс', 'hi': 'हे चैटरबॉक्स', 'ca': 'hei txaterbox',
        'hr': 'hej četerboks',
    },
}  # fmt: skip

#: What is measured besides: words that come close, and the phrase as people of other countries say it.
TRIALS = {
    **dict.fromkeys(['hey Kayla', 'hey, hello', 'okay Google', 'hey Carlo', 'hey Caleb', 'hey Chloe', 'okay, hello']),
    **{'Germans': 'de', 'French': 'fr-fr', 'Spaniards': 'es', 'Italians': 'it'},
}

LANGUAGES = [language for language in PHRASES['hey_kaelo'] if language not in ('sounds', 'en')]

FORTUNES = Path('/usr/share/games/fortunes')
SENTENCES = {
    'en': ['fortunes', 'literature', 'people', 'love', 'wisdom', 'work', 'kids', 'sports', 'science', 'pets', 'food'],
    'de': ['de/*'], 'es': ['es/*'], 'it': ['it/*', 'italia', 'leggi', 'formiche'], 'cs': ['cs/*', 'cz/*'],
    'pl': ['pl/*'], 'ru': ['ru/*'], 'pt-br': ['brasil'],
}  # fmt: skip


def near_misses(phrase: str, count: int) -> list[str]:
    """Words whose sounds come close to those of the phrase, after words that come before it or sound alike."""
    wanted = PHRASES[phrase]['sounds'].split()
    scored = {}
    for line in Path('/usr/share/festival/dicts/cmu/cmudict-0.4.out').read_text('latin-1').splitlines():
        found = re.match(r'\("([a-z]{2,})" \S+ (.*)\)$', line)
        if not found:
            continue
        sounds = re.findall(r'[a-z]+', found[2])
        if sounds != wanted:
            scored[found[1]] = SequenceMatcher(None, wanted, sounds, autojunk=False).ratio()
    words = sorted(scored, key=scored.get, reverse=True)[: count // 4]
    before = ['hey', 'hey', 'hey', 'okay', 'say', 'hi', 'they', 'a', '']
    made = {f'{random.choice(before)} {random.choice(words)}'.strip() for _ in range(count * 2)}
    name = PHRASES[phrase]['en'].split(' ', 1)[1]
    # Who talks about it doesn't call it.
    told = [f'{word} {name}' for word in ('with', 'from', 'that', 'ask', 'is', 'and', 'for', 'did', 'when', 'if')]
    return random.sample(sorted(made), count - 3 * len(told)) + 3 * told


def sentences(language: str, count: int) -> list[str]:
    files = [path for name in SENTENCES[language] for path in sorted(FORTUNES.glob(name)) if path.suffix not in ('.dat', '.u8')]
    text = '\n%\n'.join(path.read_text('utf-8', 'ignore') for path in files if path.is_file())
    found = []
    for quote in text.split('\n%\n'):
        quote = re.sub(r'\s+', ' ', re.sub(r'\n\s*--.*', '', quote, flags=re.S))
        found += [part for part in re.split(r'(?<=[.!?]) ', quote) if 20 < len(part) < 160 and '"' not in part]
    return random.sample(found, min(count, len(found)))
