import type { KeyboardEvent, PointerEvent } from 'react'
import { holdKey, Icon, RegButton } from '../../../shared/index.ts'
import { useIsHeard, voiceMode } from './microphone.ts'
import { beginTalk, endTalk } from './pushToTalk.ts'
import styles from './Voice.module.css'

/** Records while it is held, with the pointer or with a key. */
export function TalkButton() {
  const isOpen = useIsHeard()
  const mode = voiceMode.useValue()
  if (mode === 'off') return null
  const label = mode === 'ptt' ? 'Hold to talk' : 'Hold to talk, click for a conversation'
  return (
    <RegButton
      regId="chief.talk"
      surface="chief"
      label={label}
      title={label}
      className={`icon-button ${styles.talk}`}
      data-open={isOpen || undefined}
      onPointerDown={(event: PointerEvent<HTMLButtonElement>) => {
        if (event.button !== 0) return
        // Also notices when the pointer is released outside of the button.
        event.currentTarget.setPointerCapture(event.pointerId)
        void beginTalk()
      }}
      onLostPointerCapture={endTalk}
      onKeyDown={(event: KeyboardEvent) => holdKey(event, beginTalk, endTalk)}
    >
      <Icon name="microphone" />
    </RegButton>
  )
}
