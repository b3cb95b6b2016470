/*
 * Asks for a name and saves it together with the mark that the onboarding is complete. The button
 * and the Enter key both go through `complete`, which holds the conditions for saving.
 * `onComplete` follows only a successful save, and a failure leaves the name in the field beside
 * the error.
 */
import { type KeyboardEvent, useState } from 'react'
import { ErrorLine, isFailure, RegField, useAction } from '../../../shared/index.ts'
import { WorkButton } from '../controls/WorkButton.tsx'
import styles from './Dialog.module.css'

/** Introduces the HR agent, and lets the user name it. */
export function HrOnboarding({ onComplete }: { onComplete(): void }) {
  const [text, setText] = useState('')
  // The field keeps the text as typed, while the check, the label and the save use the trimmed
  // name. Two spaces give '', which disables the button and labels it with HR; ' Clio ' is saved
  // as 'Clio'.
  const agentName = text.trim()
  const saving = useAction(() => window.tavik.hr.saveConfig({ agentName, onboardingComplete: true }))
  const complete = async () => {
    // The disabled button doesn't cover the Enter key, which gets here from the field even without
    // a name or during a save.
    if (!agentName || saving.underWay) return
    const answer = await saving.run()
    if (!isFailure(answer)) onComplete()
    return answer
  }
  const press = ({ key }: KeyboardEvent) => {
    if (key === 'Enter') void complete()
  }

  return (
    <div className={styles.dialog}>
      <p className="caption">NEW — SYSTEM AGENT</p>
      <h2 className={styles.title}>Meet your HR Agent</h2>
      <p className={styles.text}>
        HR monitors agent folder health, produces weekly performance reports, and proposes provisioning
        changes. All outputs surface through Chief — you never interact with HR directly.
      </p>
      {/* biome-ignore lint/a11y/noLabelWithoutControl: the field is inside */}
      <label className={styles.question}>
        <span className="caption">HR AGENT'S NAME</span>
        <RegField
          regId="hrOnboarding.name"
          surface="onboarding:hr"
          className="field"
          data-first-focus
          placeholder="e.g. Aria, Clio, Nova…"
          value={text}
          onChange={event => setText(event.target.value)}
          onKeyDown={press}
        />
      </label>
      <ErrorLine>{saving.error}</ErrorLine>
      <WorkButton
        regId="onboarding.hr.complete"
        surface="onboarding:hr"
        className={`button primary ${styles.complete}`}
        disabled={!agentName}
        underWay={saving.underWay}
        onClick={complete}
      >
        <span className="cut">
          {saving.underWay ? 'INITIALIZING...' : `INITIALIZE ${agentName.toUpperCase() || 'HR'} →`}
        </span>
      </WorkButton>
    </div>
  )
}
