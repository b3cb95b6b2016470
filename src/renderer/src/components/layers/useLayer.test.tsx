/*
 * Drives the stack of layers through the DOM: nested buttons open layers inside layers, keys go to
 * whatever has the focus, and `uncover` is called directly for a control. The tests then read how
 * many `data-layer` elements are left, which id has the focus and what `uncover` answers. The
 * stack is shared by the whole module, and a layer leaves it only when its effect is cleaned up.
 */
import { act, useRef, useState } from 'react'
import { expect, test } from 'vitest'
import { render } from '../../../shared/testing.tsx'
import { uncover, useLayer } from './useLayer.ts'

/** A button that opens a layer, which holds the same again. */
function Opener({ name, depth }: { name: string; depth: number }) {
  const [open, setOpen] = useState(false)
  return (
    <>
      <button type="button" id={name} onClick={() => setOpen(true)}>
        {name}
      </button>
      {open && (
        <Layer onClose={() => setOpen(false)}>
          {depth > 0 && <Opener name={`${name}-inner`} depth={depth - 1} />}
          <button type="button" id={`${name}-last`}>
            last
          </button>
        </Layer>
      )}
    </>
  )
}

/**
 * Uses the hook's defaults, so this layer holds the focus. `tabIndex={-1}` lets the div take it on
 * opening, as nothing inside has `data-first-focus`. Its label is what `uncover` answers when the
 * layer stays.
 */
function Layer({ onClose, children }: { onClose(): void; children: React.ReactNode }) {
  const ref = useRef<HTMLDivElement>(null)
  useLayer(ref, { onClose })
  return (
    <div ref={ref} tabIndex={-1} data-layer role="dialog" aria-label="Lamps">
      {children}
    </div>
  )
}

const layers = () => document.querySelectorAll('[data-layer]').length
const focused = () => document.activeElement?.id

/** As a user: the button gets the focus, then the click. */
const click = (id: string) =>
  act(async () => {
    const button = document.getElementById(id)
    // A scripted click doesn't move the focus. Without this line, the layer would not remember the
    // button as its opener.
    button?.focus()
    button?.click()
  })

async function press(key: string, options: KeyboardEventInit = {}) {
  // It has to bubble to reach the listener on the document, and to be cancelable or
  // `preventDefault` would do nothing.
  const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...options })
  await act(async () => document.activeElement?.dispatchEvent(event))
}

test('Escape closes the topmost layer alone, and the focus goes back to its opener', async () => {
  await render(<Opener name="page" depth={1} />)
  await click('page')
  await click('page-inner')
  expect(layers()).toBe(2)

  await press('Escape')
  expect([layers(), focused()]).toEqual([1, 'page-inner'])
  await press('Escape')
  expect([layers(), focused()]).toEqual([0, 'page'])
})

test('a control inside keeps an Escape that it uses itself', async () => {
  await render(<Opener name="page" depth={0} />)
  await click('page')
  // Runs at the button, before the event reaches the document, where `handleKey` leaves a
  // prevented event alone.
  document.getElementById('page-last')?.addEventListener('keydown', event => event.preventDefault())
  document.getElementById('page-last')?.focus()
  await press('Escape')
  expect(layers()).toBe(1)
})

test('Tab goes round inside the open layer', async () => {
  await render(
    <>
      <Opener name="page" depth={1} />
      <button type="button">behind</button>
    </>,
  )
  await click('page')
  // The layer itself has the focus here, which counts as the start, so going back leads to the
  // last stop.
  await press('Tab', { shiftKey: true })
  expect(focused()).toBe('page-last')
  await press('Tab')
  expect(focused()).toBe('page-inner')
})

const reach = (id: string) => act(async () => uncover(document.getElementById(id) as Element))

test('what lies over a control is closed for the chief, but no decision of the user’s', async () => {
  await render(<Opener name="page" depth={2} />)
  for (const id of ['page', 'page-inner', 'page-inner-inner']) await click(id)
  // Three layers are open. The top one closes, and the second contains the control, so the loop
  // ends there with two left.
  expect(await reach('page-inner-inner')).toBeUndefined()
  expect(layers()).toBe(2)

  const [outer] = document.querySelectorAll<HTMLElement>('[data-layer]')
  if (outer) outer.dataset.decision = 'true'
  expect(await reach('page')).toBe('Lamps')
  expect(layers()).toBe(1)
})

test('what would be lost of the user’s words stays open for the chief, and what keeps them doesn’t', async () => {
  await render(<Opener name="page" depth={0} />)
  await click('page')
  const [layer] = document.querySelectorAll<HTMLElement>('[data-layer]')
  const field = Object.assign(document.createElement('input'), { value: 'Half a name' })
  layer?.append(field)
  field.dispatchEvent(new Event('input', { bubbles: true }))
  // The field never gets the focus, so what keeps the layer here is `wouldLoseBegun`, not the
  // check for a focused field.
  expect(await reach('page')).toBe('Lamps')

  field.dataset.keepsTexts = 'true'
  expect(await reach('page')).toBeUndefined()
  expect(layers()).toBe(0)
})
