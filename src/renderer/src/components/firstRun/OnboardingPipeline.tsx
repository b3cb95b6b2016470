/*
 * Runs the setup one step at a time and holds the position that decides which step is on screen. A
 * finished step goes through completeNode, which reports the new position to the parent and then
 * shows the next step. Steps with answers share one set of them from useSetup, and are saved on
 * the way out. The last step and the skip button call onComplete instead, which ends the run.
 */
import { type ReactNode, useState } from 'react'
import { BrandMark } from '../../../shared/index.ts'
import { NodeBar } from './NodeBar.tsx'
import { type NodeId, positionAfter, resumedPosition, type SavedPosition } from './nodes.ts'
import styles from './OnboardingPipeline.module.css'
import { SkipSetup } from './SkipSetup.tsx'
import { ChiefStep } from './steps/ChiefStep.tsx'
import { CoreStep } from './steps/CoreStep.tsx'
import { HrStep } from './steps/HrStep.tsx'
import { MemoryStep } from './steps/MemoryStep.tsx'
import { ProvidersStep } from './steps/ProvidersStep.tsx'
import { SecurityStep } from './steps/SecurityStep.tsx'
import { TeachStep } from './steps/TeachStep.tsx'
import { VoiceOnboarding } from './steps/VoiceOnboarding.tsx'
import { WorkspaceStep } from './steps/WorkspaceStep.tsx'
import { useDevice } from './useDevice.ts'
import { type SavedStep, useSetup } from './useSetup.ts'

interface OnboardingPipelineProps {
  initialProgress: SavedPosition | null
  /** Called at every step done, with where the user is now. */
  onProgress(activeNode: NodeId, completedNodes: readonly NodeId[]): void
  /** Called when the user leaves, finished or not. */
  onComplete(): void
}

/**
 * The first run, which covers the whole window. It leads from a fresh installation to an agent that has finished its
 * first task.
 */
export function OnboardingPipeline({ initialProgress, onProgress, onComplete }: OnboardingPipelineProps) {
  // Worked out for the first render only, so a later change of initialProgress does not move the
  // user.
  const [position, setPosition] = useState(() => resumedPosition(initialProgress))
  // Stays undefined when the run is resumed after the providers step, as the saved progress holds
  // only the nodes.
  const [providerId, setProviderId] = useState<string>()
  const device = useDevice()

  function completeNode(id: NodeId) {
    const next = positionAfter(position, id)
    onProgress(next.activeNode, next.completedNodes)
    setPosition(next)
  }

  const { answers, change, save, unsaved } = useSetup(position.completedNodes)
  /** Saves first, since the application can end before the step is marked as done. */
  function saveAndComplete(id: SavedStep) {
    // Not awaited, so a slow or failed save does not hold the user up. What could not be saved is
    // told in the last step, through unsaved.
    void save(id)
    completeNode(id)
  }

  // Functions, so that only the active step's element is made. They are called and not rendered as
  // components: they are new at every render, and React would otherwise remount the step and lose
  // its state.
  const steps: Readonly<Record<NodeId, () => ReactNode>> = {
    core: () => <CoreStep onComplete={() => completeNode('core')} />,
    workspace: () => (
      <WorkspaceStep
        wsRoot={device.wsRoot}
        onComplete={() => completeNode('workspace')}
        onFlushBeforeSwitch={() => {
          // Reports the step as done without moving on. If the switch relaunches the application,
          // it resumes at the next step; if the switch is refused, the user is still here and can
          // try again.
          const next = positionAfter(position, 'workspace')
          onProgress(next.activeNode, next.completedNodes)
        }}
      />
    ),
    memory: () => (
      <MemoryStep
        wsRoot={device.wsRoot}
        answers={answers}
        change={change}
        onComplete={() => saveAndComplete('memory')}
      />
    ),
    providers: () => (
      <ProvidersStep
        onComplete={id => {
          // Remembered for the last step, which is given the provider chosen here.
          setProviderId(id)
          completeNode('providers')
        }}
      />
    ),
    security: () => (
      <SecurityStep
        device={device}
        biometricEnabled={answers.biometricEnabled}
        onBiometricEnabled={biometricEnabled => change({ biometricEnabled })}
        onComplete={() => saveAndComplete('security')}
      />
    ),
    chief: () => <ChiefStep answers={answers} change={change} onComplete={() => saveAndComplete('chief')} />,
    voice: () => (
      <VoiceOnboarding onComplete={() => completeNode('voice')} onSkip={() => completeNode('voice')} />
    ),
    // Skipping marks the step as done but does not call save for it.
    hr: () => (
      <HrStep
        answers={answers}
        change={change}
        onComplete={() => saveAndComplete('hr')}
        onSkip={() => completeNode('hr')}
      />
    ),
    // Ends the whole run, so no further progress is reported for this step.
    online: () => <TeachStep unsaved={unsaved} providerId={providerId} onComplete={onComplete} />,
  }

  return (
    <main className={styles.screen} aria-label="Setup">
      <header className={styles.head}>
        <div className={styles.brand}>
          <BrandMark compact />
          <p className={styles.subtitle}>INITIALIZING OPERATOR ENVIRONMENT</p>
        </div>
        <NodeBar {...position} />
      </header>
      {steps[position.activeNode]()}
      {position.activeNode !== 'online' && <SkipSetup onSkip={onComplete} />}
    </main>
  )
}
