import {
  type ComponentProps,
  createElement,
  type JSX,
  type KeyboardEvent,
  type MouseEvent,
  useRef,
} from 'react'
import { type Handler, logFailure, requireAccepted } from './answers.ts'
import { isStrayClick } from './strayPress.ts'
import { type ControlProps, useControl } from './useControl.ts'

type Tag = keyof JSX.IntrinsicElements & keyof HTMLElementTagNameMap

export type RegClickableProps<T extends Tag = 'div'> = ControlProps &
  Omit<ComponentProps<T>, 'onClick' | 'ref' | 'selected'> & {
    as?: T
    selected?: boolean
    /** Gets an empty object in place of the event when the chief presses the element. */
    onClick?: Handler<MouseEvent<HTMLElement>>
  }

/** An element of any tag that acts as a button, by mouse and by keyboard. */
export function RegClickable<T extends Tag = 'div'>(props: RegClickableProps<T>) {
  const { as = 'div', regId, surface, label, selected, onClick, ...rest } = props as RegClickableProps
  const element = useRef<HTMLElement>(null)

  useControl(
    { id: regId, surface, kind: 'button', label },
    {
      getEl: () => element.current,
      invoke: async () => requireAccepted(onClick?.({} as MouseEvent<HTMLElement>)),
      readState: () => ({
        present: element.current !== null,
        selected,
        text: element.current?.textContent ?? null,
      }),
    },
  )

  const tag: string = as
  const native = tag === 'button' || tag === 'summary' || (tag === 'a' && 'href' in rest)
  return createElement(as, {
    ...(tag === 'button' && { type: 'button' }),
    ...(onClick &&
      !native && { role: 'button', tabIndex: 0, 'aria-pressed': rest.role ? undefined : selected }),
    ...rest,
    ...(onClick && !native && { onKeyDown: pressedByKey(rest.onKeyDown) }),
    ref: element,
    onClick:
      onClick &&
      ((event: MouseEvent<HTMLElement>) => isStrayClick(regId, event) || logFailure(regId, onClick(event))),
    'data-tvk-control': regId,
  })
}

/** Enter and Space press the element, unless they were meant for something inside it. */
const pressedByKey =
  (onKeyDown?: (event: KeyboardEvent<HTMLDivElement>) => void) => (event: KeyboardEvent<HTMLDivElement>) => {
    onKeyDown?.(event)
    if (event.defaultPrevented || event.target !== event.currentTarget) return
    if (event.key !== 'Enter' && event.key !== ' ') return
    event.preventDefault()
    if (!event.repeat) event.currentTarget.click()
  }
