import { useEffect, useRef, useState } from 'react'
import type { ConsentRequired } from '../../../../contract/index.ts'
import { CONSENT_WAIT_MS } from '../../../../contract/providers.ts'
import { RegButton, StateGlyph, useUnread } from '../../../shared/index.ts'
import { whileTyping } from '../../lib/keyboard.ts'
import confirmation from '../layers/Confirmation.module.css'
import { Modal } from '../layers/Modal.tsx'
import styles from './ProviderConsent.module.css'
import { workOf } from './work.ts'

/** How long a question stands before it can be agreed to, once its text has changed. */
const READING_MS = 1000

/**
 * Asks before work moves from a model on this computer to a provider that costs money. Questions are collected from the
 * page's start, but only shown once `held` is false: nobody may answer before they have signed in.
 */
export function ProviderConsent({ held }: { held: boolean }) {
  const [questions, setQuestions] = useState<readonly ConsentRequired[]>([])

  useEffect(
    () =>
      window.tavik.providers.onConsentRequired(async question => {
        // The dialog takes the keys. One that is open has to show at once what its answer counts for.
        if (!shown.current.text) await whileTyping()
        setQuestions(before => [...before, question])
        // After this time, the main process takes the silence for a no.
        const expire = () => setQuestions(before => before.filter(each => each !== question))
        setTimeout(expire, CONSENT_WAIT_MS)
      }),
    [],
  )

  const stopped = namesOf(questions.map(({ from }) => from.name))
  const paid = namesOf(questions.map(({ to }) => to.name))
  const works = namesOf(questions.map(({ caller }) => workOf(caller)))
  const isOpen = questions.length > 0 && !held
  const isUnread = useUnread(isOpen)
  const shown = useRef({ text: '', changedAt: Number.NEGATIVE_INFINITY })
  const text = isOpen ? [stopped, paid, works].join('\n') : ''
  useEffect(() => {
    const changedAt = shown.current.text && text ? performance.now() : Number.NEGATIVE_INFINITY
    shown.current = { text, changedAt }
  }, [text])

  // An answer counts for everything that waits, so all of it is shown in one question. Nobody agrees to what has joined
  // it a moment ago.
  const answer = (approved: boolean) => {
    if (approved && performance.now() < shown.current.changedAt + READING_MS) return
    window.tavik.providers.consentResponse(approved)
    setQuestions([])
  }

  return (
    <Modal
      open={isOpen}
      label={`Continue with ${paid}?`}
      layer="dialog"
      width={420}
      isDecision
      onClose={() => answer(false)}
    >
      <div className={styles.question}>
        <p className={`caption ${styles.waiting}`}>
          <StateGlyph state="waiting" /> Waits for you
        </p>
        <h2 className={styles.title}>Continue with {paid}?</h2>
        <p className={confirmation.text}>
          {stopped} can’t answer now. {paid} can take over, but that costs money, and the text of this work
          leaves your computer. It is needed for {works}.
        </p>
        <div className={styles.answers}>
          <RegButton
            regId="consent.approve"
            surface="consent"
            className="button primary"
            disabled={isUnread}
            onClick={() => answer(true)}
          >
            Continue
          </RegButton>
          <RegButton
            regId="consent.decline"
            surface="consent"
            className="button"
            disabled={isUnread}
            onClick={() => answer(false)}
          >
            Decline
          </RegButton>
        </div>
      </div>
    </Modal>
  )
}

const namesOf = (names: readonly string[]) => [...new Set(names)].join(' and ')
