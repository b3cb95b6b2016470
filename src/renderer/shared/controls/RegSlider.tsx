/*
 * Draws a range input through RegField and hands its owner numbers instead of events, while the
 * filled part of the track follows the props.
 */
import type { CSSProperties } from 'react'
import type { Handler } from './answers.ts'
import { RegField } from './RegField.tsx'
import type { ControlProps } from './useControl.ts'

interface RegSliderProps extends ControlProps {
  min: number
  max: number
  step: number
  value: number
  onChange: Handler<number>
  onMouseUp?(): void
}

/** A slider whose track shows how far it stands. */
export function RegSlider({ onChange, ...rest }: RegSliderProps) {
  // With min 10, max 30 and value 15, `--filled` is 25%. The share divides by max - min, so the
  // two must differ.
  const { min, max, value } = rest
  return (
    <RegField
      {...rest}
      type="range"
      className="slider"
      style={{ '--filled': `${(100 * (value - min)) / (max - min)}%` } as CSSProperties}
      onChange={event => onChange(Number(event.target.value))}
    />
  )
}
