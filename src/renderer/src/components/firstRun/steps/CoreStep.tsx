/*
 * Shows a welcome text with a single button; it keeps no state and asks for nothing, so pressing
 * the button only calls `onComplete`, and going on to another step is up to the parent.
 */
import { Next, Step, Text } from '../Step.tsx'

export function CoreStep({ onComplete }: { onComplete(): void }) {
  return (
    <Step
      title="WELCOME TO DUVEVOV"
      actions={
        <Next regId="onboarding.begin" onClick={onComplete}>
          BEGIN →
        </Next>
      }
    >
      <Text>
        DuvevOV runs a team of AI agents on your machine. Your data — conversations, agent memory, artifacts —
        lives in a local folder you own. Intelligence comes from API keys YOU bring; nothing routes through
        anyone else's account. The next few steps set up your workspace, connect a provider key, and put a
        real agent to work. Nothing here is a demo.
      </Text>
    </Step>
  )
}
