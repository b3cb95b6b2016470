import type { ChangeEvent, ComponentPropsWithRef, Ref } from 'react'
import { useEffect, useMemo, useRef, useState } from 'react'
import { type Handler, inputAsText, useChangeHandler } from './answers.ts'
import { mergeRefs } from './mergeRefs.ts'
import { type ControlProps, useControl } from './useControl.ts'

type Plain<Tag extends 'input' | 'textarea', Element> = Omit<ComponentPropsWithRef<Tag>, 'onChange'> & {
  onChange?: Handler<ChangeEvent<Element>>
}

export type RegFieldProps = ControlProps & {
  /** Typed in clear, and yet as secret as a password: an address can carry a key. */
  holdsSecret?: boolean
} & (
    | ({ multiline?: false } & Plain<'input', HTMLInputElement>)
    | ({ multiline: true } & Plain<'textarea', HTMLTextAreaElement>)
  )

type Box = HTMLInputElement | HTMLTextAreaElement

export function RegField({
  regId,
  surface,
  label,
  multiline,
  holdsSecret = false,
  ref,
  onChange,
  ...rest
}: RegFieldProps) {
  const element = useRef<Box>(null)
  const merged = useMemo(() => mergeRefs(element, ref as Ref<Box>), [ref])
  const { change, drive } = useChangeHandler(regId, onChange as Handler<ChangeEvent<Box>>)

  // A password that is being shown in clear is still one.
  const isPassword = holdsSecret || ('type' in rest && rest.type === 'password')
  const [secret, setSecret] = useState(isPassword)
  if (isPassword && !secret) setSecret(true)

  useControl(
    { id: regId, surface, kind: 'field', label },
    {
      getEl: () => element.current,
      invoke: async input => {
        const box = element.current
        if (box) return drive(() => type(box, inputAsText(input)))
      },
      readState: () => (secret ? null : (element.current?.value ?? null)),
    },
    multiline,
  )

  const isRefused = rest['aria-invalid'] === true
  // Behind dots, nobody sees that what they type next would be added to it. Who writes in another field goes on there.
  useEffect(() => {
    const box = isRefused ? element.current : null
    const focused = document.activeElement
    if (box?.form?.contains(focused) && focused?.matches('button, [aria-invalid=true]')) box.select()
  }, [isRefused])

  const props = {
    'aria-label': label,
    ...rest,
    ref: merged,
    onChange: change,
    'data-tvk-control': regId,
    // Keeps the value out of what is read from the page and out of pictures of it.
    'data-tvk-secret': secret || undefined,
  }
  return multiline ? (
    <textarea {...(props as ComponentPropsWithRef<'textarea'>)} />
  ) : (
    <input {...(props as ComponentPropsWithRef<'input'>)} />
  )
}

/** Replaces the content as if typed. React overlooks a value that was stored through the element itself. */
function type(box: Box, text: string): void {
  const prototype =
    box instanceof HTMLTextAreaElement ? HTMLTextAreaElement.prototype : HTMLInputElement.prototype
  Object.getOwnPropertyDescriptor(prototype, 'value')?.set?.call(box, text)
  box.dispatchEvent(new Event('input', { bubbles: true }))
}
