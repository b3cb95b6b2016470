import { useEffect, useRef, useState } from 'react'
import { messageOf } from '../../../shared/index.ts'
import type { SavedPosition } from './nodes.ts'
import { OnboardingPipeline } from './OnboardingPipeline.tsx'

/** Leads through the first run where there is one to do, or one to go on with. */
export function FirstRun({ onComplete }: { onComplete(): void }) {
  const [progress, setProgress] = useState<SavedPosition | null>()
  const over = useRef(false)

  useEffect(() => {
    async function start() {
      const { completed, firstRun, progress } = await window.tavik.onboarding.getState()
      if (!completed && (firstRun || progress)) setProgress(progress)
      else onComplete()
    }
    start().catch(error => {
      console.error(`[Onboarding] not shown, since its state is unknown: ${messageOf(error)}`)
      onComplete()
    })
  }, [onComplete])

  if (progress === undefined) return null
  const { onboarding } = window.tavik
  return (
    <OnboardingPipeline
      initialProgress={progress}
      onProgress={(activeNode, completedNodes) => {
        // The user can have left while a step was still saving.
        if (!over.current) logged(onboarding.saveProgress({ activeNode, completedNodes }))
      }}
      onComplete={() => {
        over.current = true
        logged(onboarding.complete())
        onComplete()
      }}
    />
  )
}

/** Logs an error while saving. The step is asked again at the next start, so the user can go on. */
function logged(saving: Promise<unknown>): void {
  saving.catch(error => console.error(`[Onboarding] progress was not stored: ${messageOf(error)}`))
}
