/*
 * Lets the user pick a way of speaking and answer some questions, then saves both in one request
 * that also marks the onboarding as complete. Until that request, the choices live only in this
 * component's state. `onComplete` is called only after a save that succeeded; after a failure the
 * dialog stays as it is, with the error above the button, and can be sent again.
 */
import { useState } from 'react'
import { ErrorLine, isFailure, RegButton, RegField, useAction } from '../../../shared/index.ts'
import { WorkButton } from '../controls/WorkButton.tsx'
import { CHIEF_QUESTIONS, CHIEF_STYLES } from './chief.ts'
import styles from './Dialog.module.css'

/** Introduces the chief, and creates it. */
export function ChiefOnboarding({ onComplete }: { onComplete(): void }) {
  const [personality, setPersonality] = useState<string>(CHIEF_STYLES[0])
  // The keys have to match those of `CHIEF_QUESTIONS`, by which the fields below read and write.
  // All start as empty text, so a question left open is saved as '' and not left out.
  const [seedAnswers, setSeedAnswers] = useState({ q1: '', q2: '', q3: '' })
  const saving = useAction(() =>
    window.tavik.chief.saveConfig({ personality, seedAnswers, onboardingComplete: true }),
  )
  const complete = async () => {
    // A second press during a save ends here, so it neither sends another request nor calls
    // `onComplete` twice.
    if (saving.underWay) return
    const answer = await saving.run()
    // A failed save comes back as a value and isn't thrown, so without this check the dialog would
    // complete although nothing was stored.
    if (!isFailure(answer)) onComplete()
    return answer
  }

  return (
    <div className={styles.dialog}>
      <p className="caption">NEW — APEX AGENT</p>
      <h2 className={styles.title}>Meet Kaelo</h2>
      <p className={styles.text}>
        Kaelo is your Chief — full workspace awareness, governance authority, and memory of how you work. Pick
        how it speaks; set up takes under a minute.
      </p>

      <h3 className="caption section">COMMUNICATION STYLE</h3>
      <div className={styles.choices}>
        {CHIEF_STYLES.map(style => (
          <RegButton
            key={style}
            regId={`onboardingChief.personality.${style}`}
            surface="onboardingChief"
            className={`button ${styles.choice}`}
            aria-pressed={style === personality}
            onClick={() => setPersonality(style)}
          >
            {style}
          </RegButton>
        ))}
      </div>

      <h3 className="caption section">A FEW THINGS TO GET STARTED (OPTIONAL)</h3>
      {Object.entries(CHIEF_QUESTIONS).map(([name, question]) => (
        // biome-ignore lint/a11y/noLabelWithoutControl: the field is inside
        <label key={name} className={styles.question}>
          {question}
          <RegField
            // Several fields share this id. The chief then finds the last of them.
            regId="onboardingChief.set"
            surface="onboardingChief"
            className="field"
            value={seedAnswers[name as keyof typeof CHIEF_QUESTIONS]}
            onChange={event => setSeedAnswers(last => ({ ...last, [name]: event.target.value }))}
          />
        </label>
      ))}

      <ErrorLine>{saving.error}</ErrorLine>
      <WorkButton
        regId="onboardingChief.handle-complete"
        surface="onboardingChief"
        className={`button primary ${styles.complete}`}
        underWay={saving.underWay}
        onClick={complete}
      >
        {saving.underWay ? 'INITIALIZING...' : 'INITIALIZE KAELO →'}
      </WorkButton>
    </div>
  )
}
