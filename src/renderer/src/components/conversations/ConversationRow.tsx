import {
  type FocusEvent,
  type KeyboardEvent,
  type MouseEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import type { ChiefSessionSummary } from '../../../../contract/index.ts'
import { RegButton, RegClickable, RegField } from '../../../shared/index.ts'
import { lastActive, plural } from '../../lib/wording.ts'
import type { Palette } from '../../palette.ts'
import styles from './ConversationLog.module.css'
import { displayTitle } from './displayTitle.ts'

interface ConversationRowProps {
  session: ChiefSessionSummary
  isActive: boolean
  isEditing: boolean
  onOpen(id: string): void
  onEdit(id: string | null): void
  onRename(id: string, title: string): Promise<void>
  onDelete(session: ChiefSessionSummary): void
  C: Pick<Palette, 'cyan' | 'text' | 'slate' | 'crimson'>
}

export function ConversationRow({ session, isActive, isEditing, C, ...acts }: ConversationRowProps) {
  const { id, title, updatedAt, messageCount } = session
  const opener = useRef<HTMLButtonElement>(null)
  const isAnswered = useRef(false)
  useLayoutEffect(() => {
    if (!isEditing && isAnswered.current) opener.current?.focus()
    isAnswered.current = false
  }, [isEditing])

  /** Makes a handler for a button in the row. The press must not reach the row, which would open the conversation. */
  const alone = (act: () => void) => (event: MouseEvent) => {
    event.stopPropagation?.()
    act()
  }

  return (
    <RegClickable
      as="li"
      regId={`conversationLog.ctrl-2.${id}`}
      surface="conversationLog"
      className={`${styles.row} ${isActive ? 'lamp' : ''}`}
      aria-current={isActive || undefined}
      data-editing={isEditing || undefined}
      onClick={() => {
        if (!isEditing) acts.onOpen(id)
      }}
    >
      <div className={styles.about}>
        {isEditing ? (
          <Editor
            id={id}
            before={title ?? ''}
            onAnswer={() => {
              isAnswered.current = true
            }}
            onRename={acts.onRename}
            onClose={() => acts.onEdit(null)}
          />
        ) : (
          <p className={styles.heading}>
            <span className={`cut ${styles.title}`} style={{ color: isActive ? C.cyan : C.text }} dir="auto">
              {displayTitle(session)}
            </span>
            {title === null && <span className={styles.auto}>auto</span>}
          </p>
        )}
        <p className={`value ${styles.second}`}>
          {lastActive(updatedAt)} · {messageCount} {plural(messageCount, 'message')}
          {isActive && <span style={{ color: C.cyan }}>ACTIVE</span>}
        </p>
      </div>
      {/* These buttons are only hidden while a name is being typed, so that the chief still finds them. */}
      <span style={{ display: isEditing ? 'none' : 'contents' }}>
        <RegButton
          ref={opener}
          regId={`conversationLog.rename.${id}`}
          surface="conversationLog"
          className="button small bare"
          style={{ color: C.slate }}
          onClick={alone(() => acts.onEdit(id))}
        >
          RENAME
        </RegButton>
        <RegButton
          regId={`conversationLog.delete.${id}`}
          surface="conversationLog"
          className="button small bare"
          style={{ color: C.crimson }}
          onClick={alone(() => acts.onDelete(session))}
        >
          DELETE
        </RegButton>
      </span>
    </RegClickable>
  )
}

interface EditorProps {
  id: string
  before: string
  /** Called when the user has finished with a key or a button, and not because the focus went elsewhere. */
  onAnswer(): void
  onRename(id: string, title: string): Promise<void>
  onClose(): void
}

function Editor({ id, before, onAnswer, onRename, onClose }: EditorProps) {
  const [draft, setDraft] = useState(before)
  // Set once the field has been answered. It also loses the focus when it is removed, which must not answer it again.
  const isOver = useRef(false)
  const end = <T,>(act: () => T): T | undefined => {
    if (isOver.current) return
    isOver.current = true
    return act()
  }
  const save = () => end(() => onRename(id, draft.trim()))
  const answer = <T,>(act: () => T): T => {
    onAnswer()
    return act()
  }

  const saveWhenLeft = (event: FocusEvent) => {
    if (!event.currentTarget.contains(event.relatedTarget)) save()?.catch(() => {})
  }
  const handleKey = (event: KeyboardEvent) => {
    event.stopPropagation()
    if (event.key !== 'Enter' && event.key !== 'Escape') return
    // The same key would also press the button that gets the focus next.
    event.preventDefault()
    if (event.key === 'Enter') answer(save)?.catch(() => {})
    else answer(() => end(onClose))
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only notices where the focus goes
    <div className={styles.editor} onBlur={saveWhenLeft}>
      <RegField
        regId={`conversationLog.rename-input.${id}`}
        surface="conversationLog"
        className="field small"
        placeholder="Conversation name (empty restores the default)"
        autoFocus
        value={draft}
        onChange={event => setDraft(event.target.value)}
        onClick={event => event.stopPropagation()}
        onKeyDown={handleKey}
      />
      <RegButton
        regId={`conversationLog.rename-save.${id}`}
        surface="conversationLog"
        className="button"
        // Keeps the focus in the field. It would otherwise save, and the click would hit what comes in its place.
        onMouseDown={event => event.preventDefault()}
        onClick={event => {
          event.stopPropagation?.()
          return answer(save)
        }}
      >
        SAVE
      </RegButton>
    </div>
  )
}
