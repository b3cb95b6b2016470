/*
 * Ties the text field to the draft stored for the open conversation: typing and long pastes go
 * through takeWritten, while Enter and the Send button pass sendDraft the conversation's id, not
 * the text. The placeholder, the stop button and its label follow from shared state about turns
 * under way, speech being heard and recordings being transcribed. Effects connect the field to
 * writeOn and give it focus at each opening.
 */
import { type KeyboardEvent, type RefObject, useEffect } from 'react'
import { Icon, RegButton, RegField } from '../../../shared/index.ts'
import { writeOn } from '../../lib/keyboard.ts'
import { keepLongPasteOut } from '../../lib/longText.ts'
import { heard } from '../voice/aloud.ts'
import { useIsHeard } from '../voice/microphone.ts'
import { inTranscription } from '../voice/recordings.ts'
import { TalkButton } from '../voice/TalkButton.tsx'
import { WakeButton } from '../voice/WakeButton.tsx'
import styles from './Composer.module.css'
import { conversations, drafts, lives, newConversation, underWayIn } from './talk/conversations.ts'
import { sendDraft, stopConversation, takeWritten } from './talk/turn.ts'
import { useFocusBack } from './useFocusBack.ts'

interface ComposerProps {
  conversation: string
  field: RefObject<HTMLTextAreaElement | null>
  /** Changes whenever a conversation is opened, also the one that is shown. */
  openings: number
  /** Something lies over it. */
  isCovered: boolean
}

/** Where the user writes. What they have begun stays with its conversation. */
export function Composer({ conversation: id, field, openings, isCovered }: ComposerProps) {
  const draft = drafts.useRecord(id) ?? ''
  const conversation = conversations.useRecord(id) ?? newConversation
  const { turns } = conversation
  // Hooks have to run on every render, so a conversation without turns asks with null instead of
  // skipping the call.
  const live = lives.useRecord(turns.at(-1) ?? null)
  const underWay = underWayIn(conversation)
  const isListening = useIsHeard()
  const isUnderstanding = inTranscription.useValue() > 0
  const spoken = heard.useValue()
  const placeholder = isListening
    ? `Kaelo ${spoken ? 'speaks' : 'listens'} …`
    : isUnderstanding
      ? 'Kaelo writes down what you said …'
      : 'Message Kaelo'
  const isHeard = spoken?.conversation === id
  // The stop button also shows when neither condition here holds but a recording is still being
  // transcribed. A press then concerns words that haven't been sent, hence the other label.
  const stops = underWay.length > 0 || isHeard ? 'Stop the answer' : 'Don’t send what you said'
  // Ends up in data-acting, where false is turned into undefined so that React leaves the
  // attribute out instead of writing "false".
  const isActing = underWay.length > turns.length || live?.actions.some(({ isRunning }) => isRunning)
  useFocusBack(field, id, turns.length > 0)
  useEffect(() => writeOn(field.current), [field])

  // Who opens a conversation writes in it next. Who is writing somewhere else, while the chief opens it, isn't moved.
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each opening
  useEffect(() => {
    const { activeElement: focused, body } = document
    // Focus is taken from nowhere (the body or null) or from within the conversations surface. Any
    // other focused element keeps it.
    if (!focused || focused === body || focused.closest('[data-tvk-read-surface="conversations"]')) {
      field.current?.focus({ preventScroll: true })
    }
  }, [id, openings])

  const handleKey = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.shiftKey) return
    event.preventDefault()
    // A held Enter fires again and again. Each repeat is still kept from adding a line break by
    // the call above, but sends nothing, so one long press sends once. Shift+Enter has already
    // returned and breaks the line as usual.
    if (!event.repeat) void sendDraft(id)
  }

  return (
    <div className={styles.composer} inert={isCovered} data-acting={isActing || undefined}>
      <div className={`field ${styles.message}`}>
        <TalkButton />
        <WakeButton />
        <RegField
          ref={field}
          multiline
          rows={1}
          regId="chief.input"
          surface="chief"
          className={styles.input}
          placeholder={placeholder}
          aria-label="Message Kaelo"
          data-first-focus
          dir="auto"
          value={draft}
          onChange={event => takeWritten(id, event.target.value)}
          onKeyDown={handleKey}
          onPaste={event => keepLongPasteOut(event, text => takeWritten(id, text))}
        />
        {(underWay.length > 0 || isHeard || isUnderstanding) && (
          <RegButton
            regId="chief.stop"
            surface="chief"
            label={stops}
            title={stops}
            className="icon-button"
            onClick={() => stopConversation(id)}
          >
            <Icon name="stop" />
          </RegButton>
        )}
        <RegButton
          regId="chief.send"
          surface="chief"
          label="Send"
          title="Send"
          className="icon-button"
          disabled={!draft.trim()}
          onClick={() => sendDraft(id)}
        >
          <Icon name="send" />
        </RegButton>
      </div>
    </div>
  )
}
