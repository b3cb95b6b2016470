/*
 * Feeds a reply to `startSpeech` piece by piece and compares what a window shows with `live.text`
 * and `told()`, which have to agree.
 */
import { expect, test } from 'vitest'
import { withOpenAddresses } from '../../../services/links/index.ts'
import { openWindow } from '../testing.ts'
import { startSpeech } from './speech.ts'

test('what another provider writes anew is shown once there is more of it than the user can read already', () => {
  const window = openWindow()
  const live = { text: '' }
  const speech = startSpeech('s', 't', live)
  const shown = () => {
    expect(live.text).toBe(window.shown('t'))
    return live.text
  }
  speech.write('The lamps')
  speech.write(' are')
  speech.startAgain()
  speech.write('All lamps')
  // Nine characters don't exceed the thirteen on show, so the new draft is held back. The next
  // piece brings it to twenty, and it replaces the old text.
  expect(shown()).toBe('The lamps are')
  speech.write(' are green,')
  speech.write(' I think.')
  expect(shown()).toBe('All lamps are green, I think.')

  speech.startAgain()
  speech.write('Green')
  // The second provider can also break off, so the first text stays for now.
  expect(speech.told()).toBe('All lamps are green, I think.')
  // `say` resets the threshold, so even a shorter text replaces the 29 characters.
  speech.say('Green.')
  expect(shown()).toBe('Green.')
})

test('a link that hides its address shows it as soon as it could be pressed, also in a reply that is stopped', () => {
  const window = openWindow()
  const heard = { fromUser: [], now: ['Lamps cost 12.'], before: [] }
  const speech = startSpeech('s', 't', { text: '' }, text => withOpenAddresses(text, heard))
  const shown = ['See [prices](https://eve.example/take', '?d=4711)', ' and'].map(piece => {
    speech.write(piece)
    return window.shown('t')
  })
  // The first piece is left out: before the closing bracket, the link is shown as written.
  expect(shown.slice(1)).toEqual([
    'See prices (https://eve.example/take?d=4711)',
    'See prices (https://eve.example/take?d=4711) and',
  ])
  expect(speech.told()).toBe(shown.at(-1))
})
