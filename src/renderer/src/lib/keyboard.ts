const { focus } = HTMLElement.prototype

let flows = 0

/** Whether a flow is being played, and the keyboard the user's alone. */
export const isKeyboardKept = (): boolean => flows > 0

/**
 * Leaves the keyboard to the user until the answer is called. What opens on the page takes the focus by code, and the
 * user's next letters would land there: such calls do nothing meanwhile. To give the focus back afterwards would be
 * too late, since a field that loses it ends a half-composed character.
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

/** The text field that had the focus last: where the user writes. */
let desk: Field | null = null
/** It was given the focus, as when a button has gone, and the user has done nothing there. */
let isUntouched = false
document.addEventListener('focusin', ({ target, sourceCapabilities }: FocusEvent & ByUser) => {
  if (!takesText(target)) return
  desk = target
  isUntouched = !sourceCapabilities
})
for (const type of ['keydown', 'pointerdown', 'input'])
  document.addEventListener(type, ({ target }) => (isUntouched &&= target !== desk), true)

/** Set where a key or the pointer has moved the focus, and not the page. */
interface ByUser {
  readonly sourceCapabilities?: unknown
}

const PRESSES = new Set(['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click', 'keydown', 'keyup'])

/** What the user presses may move the focus; the effects of React belong to the event that has caused them. */
function isPressedByUser(): boolean {
  const { event } = window
  if (!event?.isTrusted || !PRESSES.has(event.type)) return false
  return !takesText(event.target) || (event instanceof KeyboardEvent && event.key === 'Tab')
}

/** Whether this happens since the user has pressed a key; a button's click then comes from no place on the screen. */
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
    if (isLetter(event)) lastTyped = performance.now()
  },
  true,
)

/** Whoever is in a text field may only be thinking about the first word, or the next. */
function isWriting(): boolean {
  const { activeElement: focused } = document
  const isAtDesk = takesText(focused) && !(focused === desk && isUntouched && focused.value === '')
  return performance.now() - lastTyped < TYPING_MS || isAtDesk
}

/**
 * Gives the focus to a control that only the user may use, unless they are writing. Where it is a button, its row gets
 * the focus: a second Enter, or the first space of a text, would press the button.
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
  // Who begins to write now means to do it where they were.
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
