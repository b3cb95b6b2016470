import type { AwarenessFeed } from '../../../contract/index.ts'
import { actionLogSection } from '../../capabilities/index.ts'
import { DEFAULT_WS_ID } from '../../storage/index.ts'
import { asData } from '../screening/index.ts'
import { awarenessSection } from './awareness.ts'
import { buildDescriptorPrompt } from './capabilities.ts'
import { buildGroundingContext } from './grounding.ts'
import { aboutUser, CONTROL_OFF, conduct, environment, globalMemory, toneOf } from './instructions.ts'

/** Who the chief is, what is true in the workspace at this moment, and what it can do. */
export const buildChiefSystemPrompt = (
  chiefName: string,
  personality: string,
  memoryOfAll: string,
  awareness: AwarenessFeed,
  userProfile: string,
  inAppControl = true,
  ownMemory = '',
): string =>
  [
    `You are ${chiefName}, the Chief agent — the apex system orchestrator for this DuvevOV workspace. You have the same capabilities inside DuvevOV as the user, executed through capability actions with the user's standing consent gates.`,
    '',
    toneOf(personality),
    '',
    ...conduct(),
    '',
    ...environment(),
    '',
    ...[
      ...aboutUser(userProfile),
      '',
      actionLogSection(ownMemory),
      '',
      ...globalMemory(memoryOfAll),
      '',
      ...awarenessSection(awareness),
      buildGroundingContext(DEFAULT_WS_ID),
    ].map(asData),
    ...(inAppControl ? [buildDescriptorPrompt()] : CONTROL_OFF),
  ].join('\n')
