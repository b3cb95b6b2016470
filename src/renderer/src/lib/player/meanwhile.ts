import type { Flow } from '../../../../contract/index.ts'
import { getControl, requireAccepted, takeAnswerToUser } from '../../../shared/index.ts'
import { takesText } from '../keyboard.ts'
import { holds } from './filled.ts'

/** Whether what a control opens is open. Undefined if it doesn't say so. */
function isOpen(id: string): boolean | undefined {
  const control = getControl(id)
  const { selected } = Object(control?.readState())
  if (typeof selected === 'boolean') return selected
  const element = control?.getEl()
  const said = element?.getAttribute('aria-expanded') ?? element?.getAttribute('aria-current')
  return said ? said !== 'false' : undefined
}

/** Follows what the user does while a flow is played. `filled` has what was filled in or chosen. */
export function followUser({ steps, read }: Flow, filled: ReadonlyMap<string, string>) {
  /** How many steps have taken effect. */
  let done = 0
  const opened = new Set<string>()
  /** What is pressed twice is closed again: it only leads to the next step. */
  const isPassing = (id: string) => steps.filter(({ controlId }) => controlId === id).length > 1
  const hasLeft = () => {
    const pressed = steps.slice(0, done).filter(({ controlId }) => !isPassing(controlId))
    for (const { controlId } of pressed) if (isOpen(controlId)) opened.add(controlId)
    return [...opened].some(id => isOpen(id) === false)
  }
  const end = new AbortController()
  const { signal } = end
  let hasDone = false
  let isChanged = false
  /** Whether pressing what the last step would press does the same now. Elsewhere, that does something else. */
  const isNext = () => {
    const before = steps.slice(done, -1)
    const isThere = before.every(({ controlId: id }) => isOpen(id) || (isPassing(id) && isOpen(id) === false))
    return !hasLeft() && isThere && done < steps.length
  }
  let wasNext = false
  const last = steps.at(-1)
  /** What the user has pressed there before the flow, or too early, doesn't count. */
  const takeAnswer = () => takeAnswerToUser(last?.controlId ?? '')
  /** The filled-in fields and lists that the user has gone into. */
  const entered = new Set<string>()
  // What was opened a moment ago is noted before the user closes it, and what stands in a field before that is emptied.
  const noteBefore = ({ target }: Event) => {
    for (const id of filled.keys())
      if (target instanceof Node && getControl(id)?.getEl()?.contains(target)) entered.add(id)
    wasNext = isNext()
    if (hasDone) return
    isChanged = [...filled].some(([id, text]) => !holds(id, text))
    takeAnswer()
  }
  for (const press of ['pointerdown', 'keydown'])
    window.addEventListener(press, noteBefore, { capture: true, signal })

  takeAnswer()
  let answer: Promise<unknown> | undefined
  const idOf = (element: Element | null) => element?.getAttribute('data-tvk-control') ?? ''
  if (last && !last.handoff && last.input === undefined && !read) {
    const byPointer = ({ target, isTrusted, detail }: MouseEvent) => {
      const control = target instanceof Element ? target.closest('[data-tvk-control]') : null
      // The second half of a double click presses nothing.
      if (isTrusted && detail < 2 && idOf(control) === last.controlId) hasDone ||= isNext()
    }
    const byKey = ({ key, target, isTrusted, defaultPrevented }: KeyboardEvent) => {
      if (!isTrusted || key !== 'Enter' || !takesText(target) || !filled.has(idOf(target))) return
      if (defaultPrevented || (target instanceof HTMLInputElement && target.form)) hasDone ||= wasNext
    }
    document.addEventListener('click', byPointer, { capture: true, signal })
    // Last of all, when the field has made use of the key.
    window.addEventListener('keydown', byKey, { signal })
  }

  return {
    /** Whether the user has closed what the flow had opened, or has opened something else in its place. */
    hasLeft,
    /** Whether the user has changed or cleared what was filled in. */
    hasTakenOver: () => [...filled].some(([id, text]) => entered.has(id) && !holds(id, text)),
    /** Whether the user has done the last step, and with it all that the flow was for. */
    hasDone: () => hasDone,
    /** Waits for what comes of that, and throws if it is refused. */
    accepted: () => (answer ??= requireAccepted(takeAnswer())),
    /** Whether they have done it with other words than were filled in. */
    hasChanged: () => hasDone && isChanged,
    /** Called when the next step takes effect. */
    begin() {
      done++
    },
    end: () => end.abort(),
  }
}
