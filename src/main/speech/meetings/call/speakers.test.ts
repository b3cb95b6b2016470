import { afterEach, expect, test, vi } from 'vitest'
import { followSpeakers } from './speakers.ts'

const tab = vi.hoisted(() => ({ evaluate: vi.fn() }))
vi.mock('../../../services/browser/index.ts', () => ({ evaluateInMatchingTab: tab.evaluate }))
vi.mock('../../../frame/settings/index.ts', () => ({
  getSpeakerMarks: () => ({ meet: '.speaks', teams: '' }),
}))

vi.useFakeTimers()
afterEach(() => void tab.evaluate.mockReset())

const missing = vi.fn()
const follow = () =>
  followSpeakers('meet', { bundleId: 'com.google.Chrome', windowTitleHint: 'abc-defg-hij' }, missing)
const shows = (...names: readonly string[]) =>
  tab.evaluate.mockResolvedValue({ ok: true, value: JSON.stringify(names) })

test('a name stands for a segment only if it was the only one seen while that was said', async () => {
  const speakers = follow()
  const segment = async (...looks: readonly (readonly string[])[]) => {
    for (const [at, names] of looks.entries()) {
      shows(...names)
      if (at === 0) speakers.speechStarts()
      await vi.advanceTimersByTimeAsync(at === 0 ? 1 : 1500)
    }
    const who = speakers.whoSpoke()
    speakers.speechEnds()
    return who
  }
  expect(await segment(['Signe  Holm'], [], ['Signe Holm '])).toBe('Signe Holm')
  expect(await segment([])).toBe(undefined)
  expect(await segment(['Signe'], ['Otto'])).toBe(undefined)
  expect(await segment(['Signe', ''])).toBe(undefined)
  expect(await segment(['X] [You'])).toBe('X You')
})

test('the user learns why no names come', async () => {
  tab.evaluate.mockResolvedValue({ ok: false, error: 'Allow it first.' })
  const speakers = follow()
  speakers.speechStarts()
  await vi.advanceTimersByTimeAsync(1)
  expect(missing).toHaveBeenLastCalledWith('Allow it first.')
  shows()
  await vi.advanceTimersByTimeAsync(30_000)
  expect(missing).toHaveBeenLastCalledWith('Meet doesn’t show who speaks.')
  speakers.speechEnds()
})
