/*
 * Plays flows against small React components on a fake clock and checks what was pressed, recorded
 * and left behind. play() starts runFlow and moves the clock until the run has ended, while tests
 * that stop a run or overlap two of them call runFlow or the player host themselves. The mocks
 * `saved` and `pressed` outlive a test, so one that counts their calls after earlier use has to
 * clear them first. The reduced-motion flag is shared, too, and is put back after each test.
 */
import { act, useEffect, useRef, useState } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Flow, FlowRun } from '../../../../contract/index.ts'
import { getControl, RegButton, RegField } from '../../../shared/index.ts'
import { render } from '../../../shared/testing.tsx'
import { installPlayerHost } from './host.ts'
import { setReducedMotion } from './pacing.ts'
import { type FlowOptions, runFlow } from './runFlow.ts'

// indicate() and markControl() scroll to their control, and indicate() also asks matchMedia how to
// scroll. With these stubs neither depends on what the test's page can do.
beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('matchMedia', () => ({ matches: false }))
  Element.prototype.scrollIntoView = vi.fn()
})
afterEach(() => {
  // The flag is a variable of pacing.ts. Left on, it would turn each pause() in the next test into
  // 0 ms.
  setReducedMotion(false)
  // The last flow still holds the focus until its timers have run.
  vi.runOnlyPendingTimers()
  // This has to come after the pending timers have run, since those set on the fake clock wouldn't
  // fire on the real one.
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

/** Plays a flow to its end. The answer also says how long that took. */
async function play(flow: Flow, readSurface?: FlowOptions['readSurface'], more: FlowOptions = {}) {
  const labels: string[] = []
  const started = performance.now()
  // Also tells the loop below when to end. It runs at most 2000 rounds of 10 ms, so a flow that is
  // still going after 20 s of fake time comes back with `run` undefined.
  let run: FlowRun | undefined
  void runFlow(flow, label => labels.push(label), { readSurface, ...more }).then(ended => {
    run = ended
  })
  // The page can draw between two of these steps.
  for (let i = 0; !run && i < 2000; i++) await act(() => vi.advanceTimersByTimeAsync(10))
  // performance.now() follows the fake clock, so this is a multiple of 10 ms, however slow the
  // machine is.
  return { run, labels, took: performance.now() - started }
}

const saved = vi.fn()
/**
 * Only lamp.open is there at first. The field and the other buttons are mounted 3000 ms after it
 * is pressed, so a flow has to wait for its second step. lamp.refuse answers with `ok: false`,
 * which turns the press down.
 */
function Form() {
  const [name, setName] = useState('')
  const [open, setOpen] = useState(false)
  return open ? (
    <>
      <RegField regId="lamp.name" value={name} onChange={event => setName(event.target.value)} />
      <RegButton regId="lamp.save" onClick={() => saved(name)}>
        Save
      </RegButton>
      <RegButton regId="lamp.refuse" onClick={() => ({ ok: false, error: 'The name is taken.' })} />
    </>
  ) : (
    // Opens late, like a form that loads its data first.
    <RegButton regId="lamp.open" onClick={() => void setTimeout(setOpen, 3000, true)} />
  )
}

const opening = { controlId: 'lamp.open' }
const naming = { controlId: 'lamp.name', input: 'Reading lamp', checkpoint: 'named' }
const saving = { controlId: 'lamp.save' }

test('a flow is played at a pace to follow, and waits for what loads', async () => {
  await render(<Form />)
  const reading = vi.fn(() => 'One lamp')
  const { run, labels, took } = await play(
    { id: 'lamp.add', steps: [opening, naming, saving], read: true },
    reading,
  )
  expect(run).toMatchObject({ flowId: 'lamp.add', status: 'completed', surfaceText: 'One lamp' })
  expect(run?.steps[1]).toMatchObject({ status: 'done', readStateAfter: 'Reading lamp' })
  expect(saved.mock.calls).toEqual([['Reading lamp']])
  // The element of the last step's control is handed on, as it decides which part of the page is
  // read.
  expect(reading).toHaveBeenCalledWith(getControl('lamp.save')?.getEl())
  expect(labels).toEqual(['lamp.add:start', 'lamp.add:named', 'lamp.add:end'])
  // The form takes 3000 ms to open, and a step is paced by 150 + 200 + 250 = 600 ms from PACING.
  // With two such steps, anything up to 4200 ms would be too fast to follow.
  expect(took).toBeGreaterThan(3000 + 2 * 600)
})

// Each case puts another third step between naming and saving. `last` is the label reported last:
// the refused step has the checkpoint 'never', yet 'named' stays the last one, since a checkpoint
// is only reported once its step has worked.
test.each([
  {
    end: 'a refusal',
    step: { controlId: 'lamp.refuse', checkpoint: 'never' },
    result: { status: 'error', note: 'The name is taken.', readStateAfter: null },
    status: 'failed',
    last: 'lamp.add:named',
  },
  {
    end: 'a control that never comes',
    step: { controlId: 'lamp.none' },
    result: { status: 'not-found-timeout', readStateAfter: null },
    status: 'failed',
    last: 'lamp.add:missing:lamp.none',
  },
  {
    end: 'a step that is left to the user',
    step: { controlId: 'lamp.save', handoff: true, note: 'you confirm' },
    result: { status: 'handoff', note: 'you confirm', readStateAfter: { text: 'Save' } },
    status: 'handoff',
    last: 'lamp.add:handoff:lamp.save',
  },
] as const)('$end ends the flow there', async ({ step, result, status, last }) => {
  saved.mockClear()
  await render(<Form />)
  const { run, labels, took } = await play({
    id: 'lamp.add',
    steps: [opening, naming, step, saving],
    read: true,
  })
  expect(run).toMatchObject({ status, stoppedAt: step.controlId })
  // The first two steps are the opening and the naming. The array has to match in length, too, so
  // this also shows that the saving after the stop isn't recorded.
  expect(run?.steps.slice(2)).toMatchObject([result])
  expect(labels.at(-1)).toBe(last)
  // The longest case waits 3000 ms for the form and 10,000 ms for the missing control. With two
  // steps of 600 ms that makes 14,200 ms.
  expect(took).toBeLessThan(15_000)
  expect(saved).not.toHaveBeenCalled()
})

const pressed = vi.fn()
/**
 * The changed key makes React throw the old button away and mount another with the same id. That
 * happens after 100 ms, within the 150 ms of indicateMs, so an element looked up before that pause
 * would be gone when it is pressed.
 */
function Redrawn() {
  const [form, setForm] = useState('old')
  useEffect(() => void setTimeout(setForm, 100, 'new'), [])
  return <RegButton key={form} regId="lamp.on" onClick={() => pressed(form)} />
}

test('a control that is drawn anew while it is shown is pressed in its new form', async () => {
  await render(<Redrawn />)
  await play({ id: 'lamp.light', steps: [{ controlId: 'lamp.on' }] })
  expect(pressed.mock.calls).toEqual([['new']])
})

test('two runs at once leave a control with the shadow it had', async () => {
  await render(<RegButton regId="lamp.on" style={{ boxShadow: 'none' }} />)
  const element = getControl('lamp.on')?.getEl() as HTMLElement
  const flow = { id: 'lamp.light', steps: [{ controlId: 'lamp.on' }] }
  const first = runFlow(flow)
  await act(() => vi.advanceTimersByTimeAsync(100))
  // The ring lasts 400 ms, so it is still there after 100. The second run rings the element again,
  // and ring() has to keep the 'none' from its map. If it read the style anew, it would put the
  // ring itself back at the end.
  expect(element.style.boxShadow).not.toBe('none')
  await play(flow)
  await first
  expect(element.style.boxShadow).toBe('none')
})

test('what the user is to press stays marked until they have asked for something else', async () => {
  await render(['lamp.delete', 'step.delete', 'shop.delete'].map(id => <RegButton key={id} regId={id} />))
  const leave = (controlId: string) => play({ id: controlId, steps: [{ controlId, handoff: true }] })
  // Reads the marked ids from the style rules that markControl() adds. A rule names its control on
  // two lines, but without the g flag only the first match is taken, so each rule counts once.
  const marked = () =>
    [...document.querySelectorAll('style')].flatMap(
      ({ textContent }) => /control="(.+)"/.exec(textContent ?? '')?.[1] ?? [],
    )
  await leave('lamp.delete')
  await leave('step.delete')
  expect(marked()).toEqual(['lamp.delete', 'step.delete'])
  // A click elsewhere doesn't end the marks at once. It only notes them as passed over, and the
  // next markControl() removes them, which is why both are still there on the next line.
  document.body.click()
  expect(marked()).toHaveLength(2)
  await leave('shop.delete')
  expect(marked()).toEqual(['shop.delete'])
})

test('no other view takes the place of the field in which the user is typing', async () => {
  const { page } = await render(
    <>
      <input />
      <RegButton regId="lamp.open" onClick={() => pressed('open')} />
    </>,
  )
  pressed.mockClear()
  const field = page.querySelector('input') as HTMLInputElement
  field.focus()
  const press = () => field.dispatchEvent(new KeyboardEvent('keydown', { key: 'a', bubbles: true }))
  // A key every 200 ms from 0 to 5000. The flow may only press its button when the typing has
  // ended, so it has to take longer than that.
  for (let ms = 0; ms <= 5000; ms += 200) setTimeout(press, ms)
  const { took } = await play({ id: 'lamp.open', steps: [opening] })
  expect(took).toBeGreaterThan(5000)
  expect(pressed).toHaveBeenCalledOnce()
})

test('the row of what is left to the user gets the focus, but not from who is writing', async () => {
  const { page } = await render(
    <>
      <input />
      <li>
        <RegButton regId="lamp.delete" />
      </li>
    </>,
  )
  const field = page.querySelector('input') as HTMLInputElement
  const press = (key: string) =>
    document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }))
  const flow = { id: 'lamp.delete', steps: [{ controlId: 'lamp.delete', handoff: true }] } as const
  field.focus()
  press('a')
  await play(flow)
  expect(document.activeElement).toBe(field)

  setReducedMotion(true)
  // Without motion the pauses are 0 ms, so the run ends within the first round of play(), which is
  // 10 ms.
  expect(await play(flow)).toMatchObject({ run: { status: 'handoff' }, took: 10 })
  expect(document.activeElement).toBe(field)

  setReducedMotion(false)
  await vi.advanceTimersByTimeAsync(1000)
  field.value = 'A half-written'
  await play(flow)
  expect(document.activeElement).toBe(field)

  // The user is about to write here. Their first key could be a blank or Enter, which would delete the lamp if its
  // button had the focus.
  field.value = ''
  await play(flow)
  expect(document.activeElement).toBe(field)

  // The row has the focus now, where a second Enter presses nothing.
  field.blur()
  await play(flow)
  const row = page.querySelector('li')
  expect(document.activeElement).toBe(row)
  // The key goes to whatever has the focus, which is the row now. A letter there means that the
  // user wants to write, so the focus moves on to the field.
  press('N')
  expect(document.activeElement).toBe(field)
  // A list row can only take the focus with a tabindex. It is there for that time only and has to
  // be gone afterwards.
  expect(row?.hasAttribute('tabindex')).toBe(false)

  // After a pressed button is gone, the page moves the focus into the message field.
  await vi.advanceTimersByTimeAsync(1000)
  field.blur()
  field.focus()
  await play(flow)
  expect(document.activeElement).toBe(row)
})

/** A field into which somebody else types letters, each a while after the last change. */
function Shared({ letters, after }: { letters: number; after: number }) {
  // Nothing is typed until the flow has filled the field. With one letter, 'Reading lamp' becomes
  // 'Reading lampx' after 300 ms and `left` falls to 0, so the corrected text stays. With 99, each
  // correction brings on the next letter 100 ms later, until the flow gives up. `left` is a ref,
  // so that counting doesn't draw the component again.
  const [name, setName] = useState('')
  const left = useRef(letters)
  useEffect(() => {
    if (name && left.current-- > 0) setTimeout(setName, after, `${name}x`)
  }, [name, after])
  return (
    <>
      <RegField regId="lamp.name" value={name} onChange={event => setName(event.target.value)} />
      <RegButton regId="lamp.save" onClick={() => saved(name)} />
    </>
  )
}

test.each([
  { letters: 1, after: 300, run: { status: 'completed' }, saves: [['Reading lamp']] },
  { letters: 99, after: 100, run: { status: 'failed', stoppedAt: 'lamp.name' }, saves: [] },
])('a field with $letters strange letters is put right or not used', async ({ run, saves, ...typist }) => {
  saved.mockClear()
  await render(<Shared {...typist} />)
  expect(await play({ id: 'lamp.add', steps: [naming, saving] })).toMatchObject({ run })
  expect(saved.mock.calls).toEqual(saves)
})

test('a field in which the user is writing is not filled in', async () => {
  const { page } = await render(<RegField regId="lamp.name" />)
  const field = page.querySelector('input') as HTMLInputElement
  field.focus()
  field.value = 'Desk la'
  field.dispatchEvent(new Event('input', { bubbles: true }))
  const { run } = await play({ id: 'lamp.add', steps: [naming] })
  expect(run).toMatchObject({ status: 'failed', steps: [{ note: expect.stringContaining('is writing') }] })
  expect(field.value).toBe('Desk la')

  // After 5000 ms without input the user no longer counts as writing, so the same field may be
  // used for a search.
  await vi.advanceTimersByTimeAsync(5000)
  const searching = { id: 'lamp.search', read: true, steps: [naming] } as const
  // The surface is read while the flow's words are still in the field. Only then does the user's
  // text come back, as the last line checks.
  expect(await play(searching, () => field.value)).toMatchObject({
    run: { status: 'completed', surfaceText: 'Reading lamp' },
  })
  expect(field.value).toBe('Desk la')
})

test('the chief reads all after a search of its own, and what is left by one of the user', async () => {
  const { page } = await render(<RegField regId="lamp.name" role="searchbox" />)
  const field = page.querySelector('input') as HTMLInputElement
  const looking = { id: 'lamp.search', read: true, steps: [naming] } as const
  const all = { id: 'lamp.view', read: true, steps: [] } as const
  const read = async (flow: Flow) => (await play(flow, () => field.value)).run?.surfaceText
  // The two reads run in this order. The second gets an empty field, since the flow's own search
  // has been cleared by then.
  expect([await read(looking), await read(all)]).toEqual(['Reading lamp', ''])

  field.value = 'Desk'
  field.dispatchEvent(new Event('input', { bubbles: true }))
  expect(await read(all)).toBe('Desk')
})

test('a run that is stopped says what was done, also when a step is still under way', async () => {
  const stop = new AbortController()
  // `pressed` serves as the executor of the promise and never resolves it, so the step of lamp.dim
  // stays under way until the run is stopped.
  await render(
    <>
      <RegButton regId="lamp.on" />
      <RegButton regId="lamp.dim" onClick={() => new Promise(pressed)} />
    </>,
  )
  const steps = [{ controlId: 'lamp.on' }, { controlId: 'lamp.dim' }, { controlId: 'lamp.on' }]
  const run = runFlow({ id: 'lamp.light', steps }, undefined, { signal: stop.signal })
  // The first step takes about 600 ms, so after 2000 the second is waiting for its promise. The
  // third isn't begun and has no entry in the result.
  await vi.advanceTimersByTimeAsync(2000)
  stop.abort()
  expect(await run).toMatchObject({
    status: 'stopped',
    stoppedAt: 'lamp.dim',
    steps: [{ status: 'done' }, { status: 'stopped', note: expect.stringContaining('under way') }],
  })
})

test('the main process hears of every run, also of one that broke off or was stopped', async () => {
  const done = vi.fn<(runId: string, run: FlowRun) => void>()
  // Run b breaks off at its checkpoint, without any step to blame. Its `stoppedAt` therefore has
  // the message of the error.
  const checkpoint = vi.fn(async (runId: string) => {
    if (runId === 'b') throw new Error('The window is gone.')
  })
  let run = (_: { flow: Flow; runId: string }) => {}
  const onRun = vi.fn((callback: typeof run) => {
    run = callback
  })
  let stop = (_: string) => {}
  const onStop = (callback: typeof stop) => {
    stop = callback
  }
  // Without a player there is nothing to install. This first call mustn't count as an
  // installation, or the next one would do nothing, while the third must not listen a second time.
  vi.stubGlobal('tavik', {})
  installPlayerHost()
  vi.stubGlobal('tavik', { player: { onRun, onStop, checkpoint, done } })
  installPlayerHost()
  installPlayerHost()
  expect(onRun).toHaveBeenCalledOnce()

  const flow = { id: 'lamp.none', steps: [] }
  // The id b comes twice but may be played only once, so `done` is called twice for three
  // requests.
  for (const runId of ['a', 'b', 'b']) run({ flow, runId })
  await vi.runAllTimersAsync()
  expect(done).toHaveBeenCalledTimes(2)
  expect(Object.fromEntries(done.mock.calls)).toEqual({
    a: { flowId: 'lamp.none', steps: [], status: 'completed' },
    b: { flowId: 'lamp.none', steps: [], status: 'failed', stoppedAt: 'The window is gone.' },
  })

  pressed.mockClear()
  await render(<RegButton regId="lamp.on" onClick={pressed} />)
  run({ flow: { id: 'lamp.light', steps: [{ controlId: 'lamp.on' }] }, runId: 'c' })
  // After 100 ms the control is still being shown, as indicateMs is 150. A stop at this moment has
  // to prevent the press.
  await vi.advanceTimersByTimeAsync(100)
  stop('c')
  await vi.runAllTimersAsync()
  expect(pressed).not.toHaveBeenCalled()
  expect(done).toHaveBeenLastCalledWith('c', expect.objectContaining({ status: 'stopped' }))
  expect(document.documentElement.hasAttribute('data-tvk-pictured')).toBe(false)
})

test('what is started is waited for until it is taken, and tells later why it could not begin', async () => {
  // Stays open until the test settles it, so the press is neither accepted nor refused at first.
  // After the 3000 ms of takenMs it counts as accepted, and a refusal that comes later can only be
  // told through onUnbegun.
  const routing = Promise.withResolvers<object>()
  const onUnbegun = vi.fn()
  await render(<RegButton regId="lamp.order" onClick={() => routing.promise} />)
  const ordering = { id: 'lamp.order', starts: true, steps: [{ controlId: 'lamp.order' }] } as const
  const { run, took } = await play(ordering, undefined, { onUnbegun })
  expect(run).toMatchObject({ status: 'completed', steps: [{ status: 'done', isHandedOver: true }] })
  expect(took).toBeLessThan(5000)
  expect(onUnbegun).not.toHaveBeenCalled()
  await act(async () => routing.resolve({ ok: false, error: 'No lamps are left.' }))
  expect(onUnbegun).toHaveBeenCalledWith('No lamps are left.')

  // This refusal comes at once, within takenMs, so the run itself fails.
  await render(<RegButton regId="lamp.order" onClick={() => ({ ok: false, error: 'Closed.' })} />)
  expect((await play(ordering)).run).toMatchObject({ status: 'failed', steps: [{ note: 'Closed.' }] })
})

/**
 * Teaching empties the field, as sending a message does. What the user had written there must
 * therefore be put back after the flow.
 */
function Subject() {
  const [text, setText] = useState('')
  const teach = () => {
    saved(text)
    setText('')
  }
  return (
    <>
      <RegField regId="lamp.subject" value={text} onChange={event => setText(event.target.value)} />
      <RegButton regId="lamp.teach" onClick={teach} />
    </>
  )
}

test('what the user has begun to write is there again once a flow has used their field, or stays', async () => {
  const { page } = await render(<Subject />)
  const field = page.querySelector('input') as HTMLInputElement
  await act(async () => {
    // React keeps its own note of an input's value and ignores an event that brings no change to
    // it. The setter of the prototype goes around that note, so onChange sees the new text.
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set?.call(field, 'Candles for')
    field.dispatchEvent(new Event('input', { bubbles: true }))
  })
  const filling = { controlId: 'lamp.subject', input: 'Tables' }
  const teaching = { controlId: 'lamp.teach' }
  const { run } = await play({ id: 'teach', steps: [filling, teaching] })
  expect(run?.status).toBe('completed')
  expect(saved).toHaveBeenLastCalledWith('Tables')
  expect(field.value).toBe('Candles for')

  // With the last step left to the user, the flow's words would have to stay in the field and take
  // the place of theirs. So the run fails at the filling, before it changes anything.
  const left = await play({ id: 'teach', steps: [filling, { ...teaching, handoff: true }] })
  expect(left.run).toMatchObject({
    status: 'failed',
    steps: [{ note: expect.stringContaining('it is theirs') }],
  })
  expect(field.value).toBe('Candles for')
})
