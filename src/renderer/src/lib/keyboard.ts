import { sleep } from './sleep.ts'

const { focus } = HTMLElement.prototype

let flows = 0

/** Whether the chief is playing an action on the page. The keyboard then belongs to the user alone. */
export const isKeyboardKept = (): boolean => flows > 0

/**
 * Leaves the keyboard to the user until the function that it returns is called. What opens on the page would take the
 * focus by code, and the user's next letters would end up there, so such calls do nothing meanwhile. Giving the focus
 * back afterwards would be too late: a field that loses it ends a half-composed character.
 */
export function keepKeyboard(): () => void {
  if (flows++ === 0) HTMLElement.prototype.focus = focusForUser
  return () => {
    if (--flows === 0) HTMLElement.prototype.focus = focus
  }
}

function focusForUser(this: HTMLElement, options?: FocusOptions): void {
  if (this === desk || isPressedByUser()) focus.call(this, options)
}

/** The text field that last had the focus, which is where the user writes. */
let desk: Field | null = null
/**
 * Set if that field got the focus from the page, such as when a button has gone, and the user hasn't done anything in
 * it yet.
 */
let isUntouched = false
document.addEventListener('focusin', ({ target, sourceCapabilities }: FocusEvent & ByUser) => {
  if (!takesText(target)) return
  desk = target
  isUntouched = !sourceCapabilities
})
for (const type of ['keydown', 'pointerdown', 'input'])
  document.addEventListener(type, ({ target }) => (isUntouched &&= target !== desk), true)

/** A field of focus events. The browser sets it if a key or the pointer has moved the focus, and not the page. */
interface ByUser {
  readonly sourceCapabilities?: unknown
}

const PRESSES = new Set(['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click', 'keydown', 'keyup'])

/**
 * Whether the user is pressing something, which may move the focus. This also holds for effects of React that the press
 * causes.
 */
function isPressedByUser(): boolean {
  const { event } = window
  if (!event?.isTrusted || !PRESSES.has(event.type)) return false
  return !takesText(event.target) || (event instanceof KeyboardEvent && event.key === 'Tab')
}

/**
 * Whether the present event comes from a key. The click of a button that was pressed by key has no place on the screen.
 */
export function isByKey(): boolean {
  const { event } = window
  if (!event?.isTrusted) return false
  return event instanceof KeyboardEvent || (event.type === 'click' && (event as MouseEvent).detail === 0)
}

type Field = HTMLInputElement | HTMLTextAreaElement

const PRESSED = new Set(['button', 'checkbox', 'color', 'file', 'image', 'radio', 'range', 'reset', 'submit'])

export const takesText = (target: unknown): target is Field =>
  target instanceof HTMLTextAreaElement || (target instanceof HTMLInputElement && !PRESSED.has(target.type))

const isLetter = ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent) =>
  key.length === 1 && !ctrlKey && !metaKey && !altKey

const TYPING_MS = 1000
let lastTyped = Number.NEGATIVE_INFINITY
document.addEventListener(
  'keydown',
  event => {
    if (isLetter(event) || event.isComposing) lastTyped = performance.now()
  },
  true,
)

/** Puts the cursor at the end of a text that the user comes back to. */
export const writeOn = (field: HTMLTextAreaElement | null) =>
  field?.setSelectionRange(field.value.length, field.value.length)

/** Whether the user is writing. In a text field, they may also be thinking about the next word. */
function isWriting(): boolean {
  const { activeElement: focused } = document
  const isAtDesk = takesText(focused) && !(focused === desk && isUntouched && focused.value === '')
  return performance.now() - lastTyped < TYPING_MS || isAtDesk
}

/** Settles once nobody has typed for a second. */
export async function whileTyping(): Promise<void> {
  while (performance.now() < lastTyped + TYPING_MS) await sleep(50)
}

const MOST_WAIT_MS = 10_000

/** Settles once the user pauses, if they are writing where another view would take the field from them. */
export async function whileWritingInView(signal?: AbortSignal): Promise<void> {
  const end = performance.now() + MOST_WAIT_MS
  const isInView = () => takesText(document.activeElement) && !document.activeElement.closest('main')
  while (isInView() && performance.now() < Math.min(end, lastTyped + TYPING_MS) && !signal?.aborted)
    await sleep(50)
}

/**
 * Gives the focus to a control that is left to the user, unless they are writing. If it is a button, its row gets the
 * focus instead: a second Enter, or the first blank of a text, would press the button.
 */
export function handOver(control: Element | null): void {
  if (!(control instanceof HTMLElement) || isWriting()) return
  const isButton = control.matches('button, [role=button]')
  const place = (isButton && (control.closest<HTMLElement>('li, tr') ?? control.parentElement)) || control
  const isStop = place.hasAttribute('tabindex') || !isButton
  if (!isStop) place.tabIndex = -1
  const before = desk
  focus.call(place, { preventScroll: true, focusVisible: true })
  if (!isButton) return
  // If the user begins to write now, they mean to do it where they were, so the focus goes back there.
  const write = (event: KeyboardEvent) => {
    if (event.target === place && isLetter(event) && before?.isConnected) focus.call(before)
  }
  const leave = () => {
    place.removeEventListener('keydown', write)
    if (!isStop) place.removeAttribute('tabindex')
  }
  place.addEventListener('keydown', write)
  place.addEventListener('blur', leave, { once: true })
}
