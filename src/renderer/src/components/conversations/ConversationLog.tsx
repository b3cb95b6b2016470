/*
 * Shows the stored conversations over the chat and lets the user open, rename or delete them. The
 * state lives here: the list itself, the one row that is being renamed and the conversation that
 * waits for a yes before it is deleted. The rows report what was pressed through callbacks.
 * Renaming and deleting both go to window.tavik.chief first, then tell the parent, and then read
 * the whole list again, so that the rows show what is stored and not a local guess.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import type { ChiefSessionSummary } from '../../../../contract/index.ts'
import { ErrorLine, messageOf, RegButton } from '../../../shared/index.ts'
import { plural } from '../../lib/wording.ts'
import type { Palette } from '../../palette.ts'
import { Confirmation } from '../layers/Confirmation.tsx'
import { useLayer } from '../layers/useLayer.ts'
import styles from './ConversationLog.module.css'
import { ConversationRow } from './ConversationRow.tsx'
import { displayTitle } from './displayTitle.ts'

interface ConversationLogProps {
  /** The id of the conversation that is open in the chat. */
  activeSessionId: string | null
  onOpen(id: string): void
  onClose(): void
  /** An empty title brings the default one back. */
  onRenamed(id: string, title: string): void
  onDeleted(id: string): unknown
  C: Pick<Palette, 'cyan' | 'text' | 'slate' | 'crimson' | 'border' | 'textD' | 'panel'>
}

/** All stored conversations, in a list over the chat. */
export function ConversationLog({
  activeSessionId,
  onOpen,
  onClose,
  onRenamed,
  onDeleted,
  C,
}: ConversationLogProps) {
  // A failed reload leaves the last list in place below the error, since only a successful read
  // replaces it.
  const [sessions, setSessions] = useState<readonly ChiefSessionSummary[]>([])
  const [loading, setLoading] = useState(true)
  const [error, setError] = useState<string | null>(null)
  // Holds a single id, so at most one row is being edited.
  const [editing, setEditing] = useState<string | null>(null)
  // Keeps the whole summary and not just the id, because the question names the title and the
  // number of messages.
  const [confirming, setConfirming] = useState<ChiefSessionSummary | null>(null)

  const refresh = useCallback(async () => {
    try {
      setSessions(await window.tavik.chief.listSessions())
      // Also wipes the message of an earlier failed rename, as both kinds of error share this
      // state.
      setError(null)
    } catch (failure) {
      console.error('[ConversationLog] listSessions failed:', failure)
      setError(messageOf(failure))
    }
    // Runs after success and failure alike. Nothing sets it back to true, so a later reload does
    // not bring “Loading…” back over the list.
    setLoading(false)
  }, [])
  useEffect(() => void refresh(), [refresh])
  const log = useRef<HTMLElement>(null)
  useLayer(log, { onClose, holdsFocus: false })

  async function rename(id: string, title: string): Promise<void> {
    // Closes the editor only if it is still this row's. If the user has moved on from row a to row
    // b, the late save of a finds b here and leaves it open.
    setEditing(last => (last === id ? null : last))
    try {
      await window.tavik.chief.renameSession(id, title)
    } catch (failure) {
      setError(`The conversation keeps its name. ${messageOf(failure)}`)
      // The rejection still reaches the row. Its editor swallows it for Enter and for a lost
      // focus, and returns it from the click on SAVE.
      throw failure
    }
    console.log(`[ConversationLog] renamed ${id} → ${title || '(cleared)'}`)
    onRenamed(id, title)
    // Not awaited, so the rename counts as done once it is stored. This can't reject unhandled,
    // because refresh catches its own errors.
    void refresh()
  }

  async function remove({ id }: ChiefSessionSummary): Promise<void> {
    // If this fails, the parent is not told of a deletion, and the rejection goes to Confirmation
    // through the promise that onConfirm returns.
    const { deletedMessages } = await window.tavik.chief.deleteSession(id)
    console.log(`[ConversationLog] deleted ${id} — ${deletedMessages} message(s)`)
    onDeleted(id)
    // Awaited, so that the promise given to Confirmation settles only after the list has been read
    // again.
    await refresh()
  }

  return (
    <>
      {/* The user has opened this list, so the chief leaves it open when it does something elsewhere. */}
      <section
        ref={log}
        className={styles.log}
        style={{ background: C.panel }}
        aria-label="Conversations"
        tabIndex={-1}
        data-layer="list"
        data-decision
      >
        <header className={styles.head}>
          <h2 className="caption" style={{ color: C.cyan }}>
            Conversations{sessions.length > 0 && ` · ${sessions.length}`}
          </h2>
          <RegButton
            regId="conversationLog.close"
            surface="conversationLog"
            className="button small"
            onClick={onClose}
          >
            CLOSE
          </RegButton>
        </header>
        {error && (
          <div className={styles.line}>
            <ErrorLine>{error}</ErrorLine>
          </div>
        )}
        {loading && <p className={`empty ${styles.line}`}>Loading…</p>}
        {!loading && !error && sessions.length === 0 && (
          <p className={`empty ${styles.line}`}>No conversations yet.</p>
        )}
        <ul className={`plain ${styles.list}`}>
          {sessions.map(session => (
            <ConversationRow
              key={session.id}
              session={session}
              isActive={session.id === activeSessionId}
              isEditing={session.id === editing}
              onOpen={onOpen}
              onEdit={setEditing}
              onRename={rename}
              onDelete={setConfirming}
              C={C}
            />
          ))}
        </ul>
      </section>
      <Confirmation
        open={confirming !== null}
        regId="conversationLog"
        confirmId="conversationLog.delete-confirm"
        title="DELETE CONVERSATION"
        action="DELETE"
        actionUnderWay="DELETING…"
        onConfirm={() => confirming && remove(confirming)}
        onClose={() => setConfirming(null)}
      >
        {confirming && (
          <>
            Permanently delete “<strong>{displayTitle(confirming)}</strong>” and all{' '}
            <strong>{confirming.messageCount}</strong> of its {plural(confirming.messageCount, 'message')}?
            This cannot be undone.
          </>
        )}
      </Confirmation>
    </>
  )
}
