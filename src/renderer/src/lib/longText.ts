import type { ClipboardEvent } from 'react'
import { LONGEST } from '../../../contract/texts.ts'
import { grouped } from './wording.ts'

const MOST = LONGEST.string

/** Why a text is too long for the field of `what`; null if it isn't. */
export const tooLongFor = (what: string, text: string): string | null =>
  text.length > MOST
    ? `That would be ${grouped(text.length)} characters, and ${what} holds ${grouped(MOST)}. Send a shorter part of it.`
    : null

/**
 * Keeps a pasted text out of a field if it is too long, and hands it to `take`, which refuses it. With megabytes in a
 * field, the page would stand still until their lines are laid out.
 */
export function keepLongPasteOut(
  event: ClipboardEvent<HTMLTextAreaElement>,
  take: (text: string) => void,
): void {
  const text = event.clipboardData.getData('text')
  if (text.length <= MOST) return
  event.preventDefault()
  take(event.currentTarget.value + text)
}
