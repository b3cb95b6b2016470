/*
 * Renders a button that is also registered as a control, so that it can be pressed and read from
 * code as well as by the user. Both ways lead to the same `onClick`: a user's click is first
 * checked for being stray and its failure is logged, while the answer to a press from code goes
 * through `requireAccepted`.
 */
import { type ComponentPropsWithRef, type MouseEvent, useMemo, useRef } from 'react'
import { type Handler, logFailure, requireAccepted } from './answers.ts'
import { mergeRefs } from './mergeRefs.ts'
import { isStrayClick } from './strayPress.ts'
import { type ControlProps, useControl } from './useControl.ts'

export type RegButtonProps = ControlProps &
  Omit<ComponentPropsWithRef<'button'>, 'onClick'> & {
    /** Gets an empty object in place of the event when the chief presses the button. */
    onClick?: Handler<MouseEvent<HTMLButtonElement>>
  }

export function RegButton({
  regId,
  surface,
  label,
  ref,
  type = 'button',
  onClick,
  children,
  ...rest
}: RegButtonProps) {
  const element = useRef<HTMLButtonElement>(null)
  // Kept between renders, since React detaches and attaches a ref again whenever its function
  // changes.
  const merged = useMemo(() => mergeRefs(element, ref), [ref])

  useControl(
    {
      id: regId,
      surface,
      kind: 'button',
      label: label ?? (typeof children === 'string' ? children : undefined),
    },
    {
      getEl: () => element.current,
      // Without a handler it may still submit its form.
      invoke: async () =>
        onClick ? requireAccepted(onClick({} as MouseEvent<HTMLButtonElement>)) : element.current?.click(),
      // Reads the element at the moment of the call. Without one, the button is neither present
      // nor enabled, and its text is null.
      readState: () => ({
        present: element.current !== null,
        enabled: element.current !== null && !element.current.disabled,
        text: element.current?.textContent ?? null,
      }),
    },
    children,
  )

  // What stands after `rest` can't be overridden by a caller, but `aria-label` can. The type is
  // 'button' unless given, so a button in a form doesn't submit it by accident.
  return (
    <button
      aria-label={label}
      {...rest}
      type={type}
      ref={merged}
      onClick={onClick && (event => isStrayClick(regId, event) || logFailure(regId, onClick(event)))}
      data-tvk-control={regId}
    >
      {children}
    </button>
  )
}
