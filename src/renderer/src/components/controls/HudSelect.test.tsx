/*
 * Checks the drop-down through DOM events on its button and options, and through the control
 * registry. The helper renders it with `middle` chosen, inside an outer element that records the
 * keydowns reaching it, and then opens the list, so the tests built on it start with `middle`
 * highlighted. Choices are read from what `onChange` received; the `value` prop stays as it was,
 * so the current option doesn't change during a test.
 */
import { act } from 'react'
import { expect, test, vi } from 'vitest'
import { getControl } from '../../../shared/index.ts'
import { render } from '../../../shared/testing.tsx'
import { HudSelect } from './HudSelect.tsx'

const optionsOf = (...values: string[]) => values.map(value => ({ value, label: value.toUpperCase() }))

async function opened(onChange = vi.fn(), options = optionsOf('low', 'middle', 'high')) {
  const outer = vi.fn()
  const { page } = await render(
    // biome-ignore lint/a11y/noStaticElementInteractions: stands for a dialog that closes on Escape
    <div onKeyDown={outer}>
      <HudSelect value="middle" options={options} onChange={onChange} regId="t.hud" />
    </div>,
  )
  const button = page.querySelector('button') as HTMLButtonElement
  await act(async () => button.click())
  const press = (key: string) =>
    act(async () => button.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true })))
  return { page, press, onChange, outer, list: () => page.querySelector('[role=listbox]') }
}

// The highlight goes from index 1 to 2, and the second press stays at 2, the last index.
test('is chosen from by keyboard', async () => {
  const { press, onChange, list } = await opened()
  await press('ArrowDown')
  await press('ArrowDown')
  await press('Enter')
  expect(onChange.mock.calls).toEqual([['high']])
  expect(list()).toBeNull()
})

test('letters lead to the option that begins with them, and Enter takes it', async () => {
  const { press, onChange, list } = await opened()
  await press('Escape')
  // The list is closed here: `h` opens it and highlights a match, and `i`, typed within a second,
  // extends the search to `hi`, which still fits `HIGH`.
  await press('h')
  expect(list()).not.toBeNull()
  expect(onChange).not.toHaveBeenCalled()
  await press('i')
  await press('Enter')
  expect(onChange.mock.calls).toEqual([['high']])
})

// With `middle` highlighted at index 1, `a` leads to `action 1` at index 2. The blank after
// `action` still fits that label, and `4` then wraps round to index 0. A blank after `act` fits no
// label, so it chooses index 2.
test.each([
  ['goes on with a name belongs to it', 'action 4', []],
  ['goes on with none chooses', 'act ', ['action 1']],
  ['stands alone chooses', ' ', ['middle']],
])('a blank that %s', async (_, typed, chosen) => {
  const { press, onChange } = await opened(vi.fn(), optionsOf('action 4', 'middle', 'action 1'))
  for (const key of typed) await press(key)
  expect(onChange.mock.calls.flat()).toEqual(chosen)
  if (chosen.length > 0) return
  await press('Enter')
  expect(onChange.mock.calls).toEqual([['action 4']])
})

test('Escape closes the list and not what is around it', async () => {
  const { press, onChange, outer, list } = await opened()
  await press('Escape')
  expect(list()).toBeNull()
  expect(outer).not.toHaveBeenCalled()
  // A closed list has no use for Escape, so this one bubbles to the outer element.
  await press('Escape')
  expect(outer).toHaveBeenCalledTimes(1)
  expect(onChange).not.toHaveBeenCalled()
})

test('a press outside closes the list, one on an option chooses it, also the current one', async () => {
  const { page, onChange, list } = await opened()
  const press = (target: Element) =>
    act(async () => {
      // A press needs both events: closing from outside listens for mousedown, choosing an option
      // for click.
      target.dispatchEvent(new MouseEvent('mousedown', { bubbles: true }))
      target.dispatchEvent(new MouseEvent('click', { bubbles: true }))
    })
  await press(page.querySelector('[aria-selected=true]') as Element)
  expect(onChange.mock.calls).toEqual([['middle']])
  await press(page.querySelector('button') as Element)
  expect(list()).not.toBeNull()
  await press(document.body)
  expect(list()).toBeNull()
})

// Ten options are capped at 240 px, and 8 more makes 248, so 247 px below is too little. Three
// options need 3 × 34 + 8 = 110.
test.each([
  [10, 247, true],
  [10, 248, false],
  [3, 109, true],
  [3, 110, false],
])('with %i options and %i px below it opens upward: %s', async (count, below, upward) => {
  const many = Array.from({ length: count }, (_, i) => ({ value: `${i}`, label: `${i}` }))
  const { page } = await render(<HudSelect value="" options={many} onChange={() => {}} />)
  vi.spyOn(Element.prototype, 'getBoundingClientRect').mockReturnValue({
    bottom: window.innerHeight - below,
  } as DOMRect)
  await act(async () => page.querySelector('button')?.click())
  expect(page.querySelector('[role=listbox]')?.className.includes('upward')).toBe(upward)
  vi.restoreAllMocks()
})

test('a driver chooses without opening, and hears a refusal', async () => {
  const { onChange } = await opened(vi.fn(async () => ({ ok: false, error: 'Not while a task runs.' })))
  await expect(getControl('t.hud')?.invoke('high')).rejects.toThrow('Not while a task runs.')
  expect(onChange.mock.calls).toEqual([['high']])
  expect(getControl('t.hud')?.readState()).toEqual({ value: 'middle', label: 'MIDDLE' })
})
