/*
 * Checks that saving a note closes the composer without waiting for the list to be read again.
 * Page draws the current draft as the real view does, and the controls are driven through their
 * ids.
 */
import { act, createRef } from 'react'
import { expect, test, vi } from 'vitest'
import { getControl } from '../../../../shared/index.ts'
import { render } from '../../../../shared/testing.tsx'
import { beginDraft, useDraft } from './drafts.ts'
import { NoteComposer } from './NoteComposer.tsx'

/**
 * Never settles, so the composer can only vanish if it closes before it awaits onSaved.
 */
const stillReading = () => new Promise(() => {})
function Page() {
  const draft = useDraft()
  return draft && <NoteComposer ref={createRef()} draft={draft} onSaved={stillReading} />
}

test('a saved note is closed before all notes are read again, so that nothing is saved twice', async () => {
  const writeManual = vi.fn(async () => ({ ok: true }))
  vi.stubGlobal('tavik', { memoryVault: { writeManual } })
  beginDraft(null, false)
  await render(<Page />)
  await act(async () => getControl('app.note-body')?.invoke('Buy milk'))
  await act(async () => void getControl('app.note-save')?.invoke())
  expect(writeManual).toHaveBeenCalledTimes(1)
  expect(getControl('app.note-save')).toBeUndefined()
  vi.unstubAllGlobals()
})
