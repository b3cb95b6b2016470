/*
 * Puts the steps of the wizard in order, each as a title with the component that draws its
 * content, all taking the same StepProps.
 */
import type { ComponentType } from 'react'
import { AiPermissions } from './AiPermissions.tsx'
import { Apps } from './Apps.tsx'
import { Identity } from './Identity.tsx'
import { Platforms } from './Platforms.tsx'
import { Profile } from './Profile.tsx'
import { Role } from './Role.tsx'
import type { StepProps } from './Step.tsx'

interface WizardStep {
  readonly title: string
  readonly Body: ComponentType<StepProps>
}

/**
 * The type demands at least one step, so the first element is known to exist without a check. The
 * array's order is Identity to Platforms.
 */
export const STEPS: readonly [WizardStep, ...WizardStep[]] = [
  { title: 'Identity', Body: Identity },
  { title: 'Role', Body: Role },
  { title: 'Profile', Body: Profile },
  { title: 'AI Perms', Body: AiPermissions },
  { title: 'Apps', Body: Apps },
  { title: 'Platforms', Body: Platforms },
]
