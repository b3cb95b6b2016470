/*
 * Renders a checkbox or radio button that a driver and a user change along the same path: a
 * driver's call ends in a click on the element, and `drive` brings back what the view's handler
 * answers to it.
 */
import { type ChangeEvent, type ComponentPropsWithRef, useMemo, useRef } from 'react'
import { type Handler, useChangeHandler } from './answers.ts'
import { mergeRefs } from './mergeRefs.ts'
import { type ControlProps, useControl } from './useControl.ts'

export type RegToggleProps = ControlProps &
  Omit<ComponentPropsWithRef<'input'>, 'onChange' | 'type'> & {
    /** One of several radio buttons stays on when it is pressed again. */
    type?: 'checkbox' | 'radio'
    onChange?: Handler<ChangeEvent<HTMLInputElement>>
  }

export function RegToggle({
  regId,
  surface,
  label,
  type = 'checkbox',
  ref,
  onChange,
  ...rest
}: RegToggleProps) {
  const element = useRef<HTMLInputElement>(null)
  const merged = useMemo(() => mergeRefs(element, ref), [ref])
  const { change, drive } = useChangeHandler(regId, onChange)

  useControl(
    { id: regId, surface, kind: 'toggle', label },
    {
      getEl: () => element.current,
      invoke: async input => {
        const box = element.current
        if (!box) return
        // Only a real boolean names a state. Anything else flips, even the string 'true'.
        const wanted = typeof input === 'boolean' ? input : !box.checked
        // Being there already counts as success, also for a disabled switch.
        if (box.checked === wanted) return
        // A click on a disabled input changes nothing, so the driver would take the silence for
        // success.
        if (box.disabled) throw new Error('This switch cannot be changed at the moment.')
        return drive(() => box.click())
      },
      readState: () => ({ checked: element.current?.checked ?? null }),
    },
  )

  return (
    <input aria-label={label} {...rest} type={type} ref={merged} onChange={change} data-tvk-control={regId} />
  )
}
