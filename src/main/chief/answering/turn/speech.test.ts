import { expect, test } from 'vitest'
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
  expect(shown()).toBe('The lamps are')
  speech.write(' are green,')
  speech.write(' I think.')
  expect(shown()).toBe('All lamps are green, I think.')

  speech.startAgain()
  speech.write('Green')
  // The second provider can also break off, so the first text stays for now.
  expect(speech.told()).toBe('All lamps are green, I think.')
  speech.say('Green.')
  expect(shown()).toBe('Green.')
})
