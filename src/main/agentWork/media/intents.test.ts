/*
 * Checks what the wording of an instruction is taken to ask for: a picture, a text to be spoken,
 * or a video with its length, shape and source picture. Each table pairs instructions with the
 * expected reading, and the near misses in it mark where the patterns must stop.
 */
import { expect, test } from 'vitest'
import { detectAudioGenIntent, detectImageGenIntent, detectVideoGenIntent } from './intents.ts'

// The last three fail for different reasons: "images" has no word boundary after "image", more
// than 30 characters lie between "create" and "image", and "Withdraw" merely contains "draw".
test.each([
  ['Please generate a logo for my bakery', true],
  ['make a short report with a picture', true],
  ['Sketch the harbour at dawn', true],
  ['could you illustrate this idea', true],
  ['generate images of cats', false],
  ['create a detailed quarterly summary of the sales figures with one image', false],
  ['Withdraw the offer', false],
])('"%s" asks for a picture: %s', (instruction, asks) => {
  expect(detectImageGenIntent(instruction)).toBe(asks)
})

// The colon in "10:30" has no space or quote after it, so it doesn't introduce the text. "Narrate
// this" without a colon returns the whole instruction, not the words after the verb.
test.each([
  ['Narrate: The quick brown fox.', 'The quick brown fox.'],
  ["Say: 'Welcome aboard'", 'Welcome aboard'],
  ['Say good morning to the team', 'good morning to the team'],
  ['Say it is 10:30', 'it is 10:30'],
  ['Read this aloud, slowly:\nDear team,\nthe lamps are here.', 'Dear team,\nthe lamps are here.'],
  ['Generate speech for: Good morning', 'Good morning'],
  ['Make a voice recording of rain', 'rain'],
  ['Please narrate this for my team', 'Please narrate this for my team'],
  ['They say the old lamp never goes out', null],
  ['Voice of the sea', null],
  ['Write an essay about dogs', null],
  ['Invoice this customer', null],
])('"%s" has %j spoken', (instruction, text) => {
  expect(detectAudioGenIntent(instruction)).toBe(text)
})

/**
 * The newer picture comes first, and it is the one expected for "this".
 */
const recent = ['new', 'old'].map(name => ({
  filePath: `/artifacts/${name}.png`,
  agentName: 'Otto',
  taskText: 'A fox',
}))

// Expected are type, seconds, shape and source path. Lengths are held between 4 and 8, so 12
// becomes 8 and 3 becomes 4.
test.each([
  ['Animate this', recent, ['image-to-video', 8, '16:9', '/artifacts/new.png']],
  ['Bring this picture to life, 5 seconds', recent, ['image-to-video', 5, '16:9', '/artifacts/new.png']],
  ['Animate this', [], null],
  ['Make an animated video of lamps', recent, ['text-to-video', 8, '16:9', undefined]],
  ['Make a 5s vertical clip of waves', recent, ['text-to-video', 5, '9:16', undefined]],
  ['Create a 12 second video of a sunrise', [], ['text-to-video', 8, '16:9', undefined]],
  ['Create a 3 sec clip', [], ['text-to-video', 4, '16:9', undefined]],
  ['Render a square product video for instagram', [], ['text-to-video', 8, '1:1', undefined]],
  ['Watch this video', [], null],
])('"%s" as a video', (instruction, images, expected) => {
  const intent = detectVideoGenIntent(instruction, images)
  const { type, durationSeconds, aspectRatio, sourceImagePath } = intent ?? {}
  // A null intent stays null here instead of becoming a list of undefined values.
  expect(intent && [type, durationSeconds, aspectRatio, sourceImagePath]).toEqual(expected)
})
