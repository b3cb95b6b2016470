/*
 * Checks with pairs of a saying and a request that isAboutSomethingIn finds a shared subject
 * despite other endings, short names or another script, and isn't misled by ordinary words.
 */
import { expect, test } from 'vitest'
import { isAboutSomethingIn } from './named.ts'

// In the last row “Uhr” is shared, but as the long noun “Onkologen” isn't heard, short words no
// longer count.
test.each([
  ['Is the offer for Bob ready?', 'Write the offer for Bob: 20 lamps at 45 euros', true],
  ['Is Bob’s CV ready?', 'Bob’s CV', true],
  ['Ist der Flug nach Rom gebucht?', 'Such einen Flug nach Rom für Mai', true],
  ['Ist das Angebot für Jan fertig?', 'Schreib das Angebot für Jan', true],
  ['マイヤーさんへの見積もりはできましたか？', 'マイヤーへの見積もりを書いて', true],
  ['マイヤーさんへの見積もりはできましたか？', 'ボブの解雇通知を書いて', false],
  // One said the offer, somebody else a name.
  ['The offer went out.\nMeier was there.', 'Write the offer for Meier, with transport', false],
  ['Bob, can you draft a plan?', 'Draft the dismissal of Carl', false],
  ['Is the offer ready?', 'Is it cancer?', false],
  [
    'An welchem Tag ziehen wir um?',
    'Finde heraus, an welchem Tag ein Platz für die Therapie frei ist',
    false,
  ],
  ['Um wie viel Uhr ist heute die Sitzung?', 'Erinnere mich heute um 15 Uhr an den Onkologen', false],
])('whoever says %j has named %j: %s', (said, request, isNamed) => {
  expect(isAboutSomethingIn(said)(request)).toBe(isNamed)
})
