import type { ReactNode } from 'react'
import { walkByArrows } from './walk.ts'

interface ChoicesProps {
  label: string
  options: readonly string[]
  value: string
  /** How many stand in a row, where there are several rows. */
  columns?: number
  className: string | undefined
  /** Draws the button of an option. */
  children(option: string, radio: { role: 'radio'; 'aria-checked': boolean; tabIndex: number }): ReactNode
}

/** Options of which one is chosen. They are one stop of the Tab key; arrow keys choose among them. */
export function Choices({ label, options, value, columns = 1, className, children }: ChoicesProps) {
  const stop = options.includes(value) ? value : options[0]
  return (
    <div
      role="radiogroup"
      aria-label={label}
      className={className}
      onKeyDown={event => walkByArrows(event, 'radio', columns)?.click()}
    >
      {options.map(option =>
        children(option, {
          role: 'radio',
          'aria-checked': option === value,
          tabIndex: option === stop ? 0 : -1,
        }),
      )}
    </div>
  )
}
