/*
 * Drives controls through the registry as the chief does, and by DOM events as a user would, and
 * compares what either side gets back. The tests render a small view, act on it inside `act` so
 * that React has settled, and then look at handler calls, `readState` or the console spies. The
 * spies are shared and reset before each test. The registry is shared as well, and its set of
 * duplicate ids is never emptied, so a test that counts warnings needs an id of its own.
 */
import { act, useState } from 'react'
import { beforeEach, expect, test, vi } from 'vitest'
import { render } from '../testing.tsx'
import { RegButton } from './RegButton.tsx'
import { RegClickable } from './RegClickable.tsx'
import { RegField } from './RegField.tsx'
import { RegToggle } from './RegToggle.tsx'
import { getControl, getDuplicateRegistrations, listControls } from './registry.ts'

const warn = vi.spyOn(console, 'warn')
const logged = vi.spyOn(console, 'error')
beforeEach(() => {
  // Resetting drops the calls of the test before, and the empty return value keeps the console
  // quiet.
  warn.mockReset().mockReturnValue()
  logged.mockReset().mockReturnValue()
})

/**
 * Rejects if the control refuses. An id that isn't registered gives undefined instead of an error,
 * so a mistyped id shows only in later expectations.
 */
const invoke = (id: string, input?: unknown) => act(async () => getControl(id)?.invoke(input))
const read = (id: string) => getControl(id)?.readState()

test('of two controls with one id the later is driven, and only its own withdrawal ends that', async () => {
  const pressed: string[] = []
  const button = (name: string) => (
    <RegButton key={name} regId="t.twin" onClick={() => pressed.push(name)}>
      {name}
    </RegButton>
  )
  const { rerender } = await render([button('a')])
  await rerender([button('a'), button('b')])
  expect(warn).toHaveBeenCalledTimes(1)
  expect(getDuplicateRegistrations()).toEqual(['t.twin'])

  // Button a goes, but the id belongs to b by now, so the withdrawal of a must leave the entry
  // alone.
  await rerender([button('b')])
  await invoke('t.twin')
  expect(pressed).toEqual(['b'])

  // Now c takes the id over and withdraws it when it goes. Button b is still mounted, but nothing
  // registers it again, so the id ends up without a control.
  await rerender([button('b'), button('c')])
  await rerender([button('b')])
  expect(getControl('t.twin')).toBeUndefined()
})

test('a change of label renews the registration, a change of handler does not', async () => {
  const pressed = vi.fn()
  const view = (label: string, value: number) => (
    <>
      <RegButton regId="t.renewed" label={label} onClick={() => pressed(value)}>
        Go
      </RegButton>
      <RegButton regId="t.still">Stay</RegButton>
    </>
  )
  const ids = () => listControls().map(control => control.id)
  const { rerender } = await render(view('One', 1))
  await rerender(view('One', 2))
  // The order proves that nothing was registered anew: a renewed control would have moved to the
  // end of the map, as `t.renewed` does below once its label changes.
  expect(ids()).toEqual(['t.renewed', 't.still'])
  await invoke('t.renewed')
  expect(pressed.mock.calls).toEqual([[2]])

  await rerender(view('Two', 2))
  expect(listControls()).toMatchObject([
    { id: 't.still', label: 'Stay' },
    { id: 't.renewed', label: 'Two' },
  ])
  // The old registration is withdrawn before the new one is made, so a renewal doesn't count as a
  // duplicate.
  expect(warn).not.toHaveBeenCalled()
})

function Shrinking({ onRemove }: { onRemove(name: string): void }) {
  const [names, setNames] = useState(['a', 'b', 'c'])
  const remove = (name: string) => {
    onRemove(name)
    setNames(names.filter(each => each !== name))
  }
  return names.map(name => <RegButton key={name} regId={`t.remove.${name}`} onClick={() => remove(name)} />)
}

/**
 * Presses whichever button is first in the page at that time. `detail` is the browser's count of
 * clicks in one place, which a made-up event has to state itself.
 */
const click = (page: Element, detail: number) => {
  const event = new MouseEvent('click', { bubbles: true, detail })
  return act(async () => page.querySelector('button')?.dispatchEvent(event))
}

test('a double click stays with the button that it began on', async () => {
  const removed: string[] = []
  const { page } = await render(<Shrinking onRemove={name => removed.push(name)} />)
  await click(page, 1)
  // Button b has moved up to the place of a, and the count of 2 marks this click as the rest of
  // the one that removed a. The next click starts at 1 again and so removes b.
  await click(page, 2)
  expect(removed).toEqual(['a'])
  await click(page, 1)
  expect(removed).toEqual(['a', 'b'])
})

test('a double click presses once, quick clicks on purpose each time', async () => {
  const pressed = vi.fn()
  const { page } = await render(<RegButton regId="t.press" onClick={pressed} />)
  await click(page, 1)
  await click(page, 2)
  expect(pressed).toHaveBeenCalledTimes(1)
  // Just longer than the 300 ms that count as a double click, so the third click is accepted
  // although its count is above 1.
  await new Promise(resolve => setTimeout(resolve, 310))
  await click(page, 3)
  expect(pressed).toHaveBeenCalledTimes(2)
})

test('a refusal rejects for a driver and stays inside a plain click', async () => {
  // Pairs of a handler and the sentence that a driver must be rejected with, null where the answer
  // is accepted. An `error` alone is a refusal, but next to an `id` it belongs to a record that
  // the view merely returns.
  const answers: [() => unknown, string | null][] = [
    [() => ({ ok: false, error: 'The name is taken.' }), 'The name is taken.'],
    [() => ({ success: false, friendlyMessage: 'Add a provider first.' }), 'Add a provider first.'],
    [async () => ({ ok: false, reason: 'Locked.' }), 'Locked.'],
    [async () => ({ ok: false, canceled: true }), 'The dialog was dismissed.'],
    [async () => ({ error: 'There is no such workflow.' }), 'There is no such workflow.'],
    [() => Promise.reject(new Error('The disk is full.')), 'The disk is full.'],
    [() => ({ ok: true }), null],
    [() => ({ id: 'a task that failed', error: 'The model gave no answer.' }), null],
    [() => {}, null],
  ]
  for (const [answer, sentence] of answers) {
    const { page, unmount } = await render(
      <>
        <RegButton regId="t.button" disabled onClick={answer} />
        <RegClickable regId="t.clickable" onClick={answer} />
        <RegToggle regId="t.toggle" onChange={answer} />
        <RegField regId="t.field" onChange={answer} />
      </>,
    )
    for (const id of ['t.button', 't.clickable', 't.toggle', 't.field']) {
      // The field needs a text that differs from its empty content, since React reports no change
      // for an equal value. The toggle flips without any input.
      const outcome = invoke(id, id === 't.field' ? 'x' : undefined)
      if (sentence === null) await outcome
      else await expect(outcome, id).rejects.toThrow(sentence)
    }
    // A rejection that nobody handles would fail the run.
    await act(async () => page.querySelector('div')?.click())
    // The driver has already flipped this box, and the click flips it back, so the handler runs a
    // second time, now for the user.
    await act(async () => page.querySelector<HTMLInputElement>('[type=checkbox]')?.click())
    await unmount()
  }
  // Only the row whose promise rejects gets logged, once for each of the two user clicks. Refusal
  // records resolve normally, and what a driver's call meets goes to the driver instead of the
  // log.
  expect(logged.mock.calls).toEqual([
    ["[uiControl] 't.clickable' failed: The disk is full."],
    ["[uiControl] 't.toggle' failed: The disk is full."],
  ])
})

test('an error thrown by a change handler reaches the driver', async () => {
  // Throws at once instead of returning a promise. An error can't travel back through an event, so
  // `change` turns it into a rejected answer that `drive` waits for.
  const refuse = () => {
    throw new Error('Not a number.')
  }
  await render(<RegField regId="t.strict" onChange={refuse} />)
  await expect(invoke('t.strict', 'x')).rejects.toThrow('Not a number.')
})

function TextView({ multiline, typed }: { multiline: boolean; typed: (text: string) => void }) {
  const [value, setValue] = useState('old')
  const change = (text: string) => {
    typed(text)
    setValue(text)
  }
  return multiline ? (
    <RegField multiline regId="t.text" value={value} onChange={event => change(event.target.value)} />
  ) : (
    <RegField regId="t.text" value={value} onChange={event => change(event.target.value)} />
  )
}

test.each([false, true])('a driven field acts as if typed into (multiline: %s)', async multiline => {
  const typed = vi.fn()
  await render(<TextView multiline={multiline} typed={typed} />)
  // Each input differs as text from the content before it: 'old', 'new', '12', ''. An equal one
  // would not reach the handler.
  for (const input of ['new', 12, undefined]) await invoke('t.text', input)
  expect(typed.mock.calls).toEqual([['new'], ['12'], ['']])
  expect(read('t.text')).toBe('')
})

test('a password is never read back, also while it is shown', async () => {
  const { rerender } = await render(<RegField regId="t.secret" type="password" defaultValue="hunter2" />)
  expect(read('t.secret')).toBeNull()
  // The type no longer says password, but the field remembers that it once was one.
  await rerender(<RegField regId="t.secret" type="text" defaultValue="hunter2" />)
  expect(read('t.secret')).toBeNull()
})

test('a toggle takes the wanted state, and flips for anything else', async () => {
  const changed = vi.fn()
  await render(<RegToggle regId="t.switch" defaultChecked onChange={e => changed(e.target.checked)} />)
  // From checked: true changes nothing, undefined switches off, the string 'true' flips to on,
  // false switches off, and the second false changes nothing. That makes three calls.
  for (const input of [true, undefined, 'true', false, false]) await invoke('t.switch', input)
  expect(changed.mock.calls).toEqual([[false], [true], [false]])
  expect(read('t.switch')).toEqual({ checked: false })
})

test('an element of any tag can be pressed by key, but not through what it contains', async () => {
  const pressed = vi.fn()
  const { page } = await render(
    <RegClickable as="li" regId="t.row" onClick={pressed}>
      <input />
    </RegClickable>,
  )
  const press = (target: Element | null, key: string) =>
    act(async () =>
      target?.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true })),
    )
  const row = page.querySelector('li')
  expect(row?.tabIndex).toBe(0)
  await press(row, 'Enter')
  await press(row, ' ')
  // This key press bubbles from the input up to the row, which must not take it for its own.
  await press(page.querySelector('input'), 'Enter')
  expect(pressed).toHaveBeenCalledTimes(2)
})

test('a refused text is selected, unless its user writes in another field by now', async () => {
  const form = (isRefused: boolean) => (
    <form>
      <RegField regId="t.model" defaultValue="small" />
      <RegField regId="t.key" defaultValue="wrong" aria-invalid={isRefused} />
    </form>
  )
  const { page, rerender } = await render(form(false))
  const select = vi.spyOn(HTMLInputElement.prototype, 'select')
  // The index doubles as the expected number of calls: 0 with the focus in `t.model`, where the
  // user goes on writing, then 1 with the focus in the refused `t.key` itself.
  for (const [times, field] of page.querySelectorAll('input').entries()) {
    field.focus()
    await rerender(form(true))
    expect(select).toHaveBeenCalledTimes(times)
    // The selection happens when a field becomes refused, so the refusal has to be lifted before
    // the next round can cause it again.
    await rerender(form(false))
  }
})
