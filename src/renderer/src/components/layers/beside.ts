import { type RefObject, useEffect } from 'react'
import { useLatest } from '../../../shared/index.ts'

/** Calls back when the user presses anything outside an element; the press still does what it was meant for. */
export function usePressBeside(
  ref: RefObject<HTMLElement | null>,
  isOpen: boolean,
  onPress: () => void,
): void {
  const press = useLatest(onPress)
  useEffect(() => {
    if (!isOpen) return
    const look = ({ target }: PointerEvent) => {
      if (!ref.current?.contains(target as Node)) press.current()
    }
    document.addEventListener('pointerdown', look, true)
    return () => document.removeEventListener('pointerdown', look, true)
  }, [ref, isOpen, press])
}

/** The field that a press on the darkened page around a layer would have met without it. */
export function fieldBeneath(layer: HTMLElement, { target, clientX, clientY }: PointerEvent) {
  if (layer.contains(target as Node)) return
  const around = layer.closest('[data-layer]')
  const met = document.elementsFromPoint(clientX, clientY).find(each => !around?.contains(each))
  return met instanceof HTMLElement && met.matches('input, textarea') ? met : undefined
}
