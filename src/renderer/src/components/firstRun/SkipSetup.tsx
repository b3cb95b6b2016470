/*
 * Offers a way out of the setup, but asks first: the button only opens the question, and onSkip
 * runs when the user confirms it.
 */
import { useState } from 'react'
import { Confirmation } from '../layers/Confirmation.tsx'
import { Skip } from './Step.tsx'

/**
 * Shared by the button and its question. The confirming button is reached under this id with
 * “.confirm” added.
 */
const ID = 'onboarding.skip-setup-go-to-cockpit'

export function SkipSetup({ onSkip }: { onSkip(): void }) {
  const [asking, setAsking] = useState(false)
  return (
    <>
      <Skip regId={ID} onClick={() => setAsking(true)}>
        SKIP SETUP — GO TO COCKPIT
      </Skip>
      <Confirmation
        open={asking}
        regId={ID}
        title="Skip setup?"
        action="Skip setup"
        onConfirm={onSkip}
        onClose={() => setAsking(false)}
      >
        You will land in an empty but functional cockpit.{' '}
        <strong>A provider key is still required before agents can work</strong> — the app will ask for one.
        You can re-run setup from Settings → Workspace.
      </Confirmation>
    </>
  )
}
