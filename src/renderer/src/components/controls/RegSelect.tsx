import {
  type ChangeEvent,
  type ComponentPropsWithoutRef,
  type KeyboardEvent,
  useLayoutEffect,
  useRef,
} from 'react'
import {
  type ControlProps,
  type Handler,
  inputAsText,
  useChangeHandler,
  useControl,
  useLatest,
} from '../../../shared/index.ts'
import { seekByLetter } from './seek.ts'

type RegSelectProps = ControlProps &
  Omit<ComponentPropsWithoutRef<'select'>, 'onChange'> & {
    onChange?: Handler<ChangeEvent<HTMLSelectElement>>
  }

export function RegSelect({ regId, surface, label, onChange, ...rest }: RegSelectProps) {
  const element = useRef<HTMLSelectElement>(null)
  const { change, drive } = useChangeHandler(regId, onChange)

  useControl(
    { id: regId, surface, kind: 'select', label },
    {
      getEl: () => element.current,
      invoke: async input => {
        const select = element.current
        if (select) return drive(() => choose(select, inputAsText(input))).finally(showNoneIfUnknown)
      },
      readState: () => ({
        value: element.current?.value ?? null,
        label: element.current?.selectedOptions[0]?.text ?? null,
      }),
    },
  )

  // React shows the first option for a value that no option has; the view would hold one and show another.
  const wanted = useLatest(rest.value)
  function showNoneIfUnknown() {
    const select = element.current
    if (select && typeof wanted.current === 'string' && select.value !== wanted.current)
      select.selectedIndex = -1
  }
  useLayoutEffect(showNoneIfUnknown)

  return (
    <select
      aria-label={label}
      {...rest}
      ref={element}
      onChange={change}
      onKeyDown={keepKeys}
      data-tvk-control={regId}
    />
  )
}

/** Nothing is chosen before Enter or a click: a letter opens the list, which then has the keys for itself. */
function keepKeys(event: KeyboardEvent<HTMLSelectElement>): void {
  const { target, currentTarget: select } = event
  const options = [...select.options]
  const labels = options.map(({ text }) => text)
  const isOpen = target !== select
  if (isOpen) event.stopPropagation()
  const here = isOpen ? options.indexOf(target as HTMLOptionElement) : select.selectedIndex
  const next = seekByLetter(event, labels, here)
  if (next === undefined) return
  event.preventDefault()
  if (!isOpen) select.showPicker()
  options[next]?.focus()
}

/** Chooses an option by its value, or by its label, since that is what the chief reads. */
function choose(select: HTMLSelectElement, wanted: string): void {
  const options = [...select.options]
  const named = ({ text }: HTMLOptionElement) => text.trim().toLowerCase() === wanted.trim().toLowerCase()
  const value = (options.find(each => each.value === wanted) ?? options.find(named))?.value ?? wanted
  Object.getOwnPropertyDescriptor(HTMLSelectElement.prototype, 'value')?.set?.call(select, value)
  select.dispatchEvent(new Event('change', { bubbles: true }))
}
