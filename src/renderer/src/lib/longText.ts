import type { ClipboardEvent } from 'react'
import { LONGEST } from '../../../contract/texts.ts'
import { grouped } from './wording.ts'

const MOST = LONGEST.string

/** Why a text doesn't get into the field for `what`, if it is too long to be sent. */
export const tooLongFor = (what: string, text: string): string | null =>
  text.length > MOST
    ? `That would be ${grouped(text.length)} characters, and ${what} holds ${grouped(MOST)}. Send a shorter part of it.`
    : null

/**
 * Hands a text that is too long to `take`, which refuses it. Once megabytes are in the field, the page stands still
 * until their lines are laid out.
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
