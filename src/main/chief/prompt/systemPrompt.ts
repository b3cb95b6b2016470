import type { AwarenessFeed } from '../../../contract/index.ts'
import { actionLogSection } from '../../capabilities/index.ts'
import { DEFAULT_WS_ID } from '../../storage/index.ts'
import { asData } from '../screening/index.ts'
import { awarenessSection } from './awareness.ts'
import { buildDescriptorPrompt } from './capabilities.ts'
import { buildGroundingContext } from './grounding.ts'
import {
  aboutUser,
  CONTROL_OFF,
  conduct,
  environment,
  globalMemory,
  LANGUAGE,
  toneOf,
} from './instructions.ts'

/**
 * Who the chief is and what it can do, then what is true in the workspace at this moment. What changes most often comes
 * last: a server on this computer reads anew whatever follows the first letter that differs. `isShort` is for models that
 * can't hold it all, and `mayTell` says of whose work the provider may read.
 */
export const buildChiefSystemPrompt = (
  chiefName: string,
  personality: string,
  memoryOfAll: string,
  awareness: AwarenessFeed,
  userProfile: string,
  inAppControl = true,
  ownMemory = '',
  isShort = false,
  mayTell: (agentId: string) => boolean = () => true,
): string =>
  [
    `You are ${chiefName}, the Chief agent — the apex system orchestrator for this DuvevOV workspace. You have the same capabilities inside DuvevOV as the user, executed through capability actions with the user's standing consent gates.`,
    '',
    toneOf(personality),
    LANGUAGE,
    '',
    ...conduct(),
    ...(inAppControl ? [buildDescriptorPrompt(isShort)] : CONTROL_OFF),
    '',
    ...[
      ...aboutUser(userProfile),
      buildGroundingContext({ workspaceId: DEFAULT_WS_ID, mayTell, isShort }),
      '',
      ...globalMemory(memoryOfAll),
      '',
      actionLogSection(ownMemory, isShort),
      '',
      ...awarenessSection(awareness, mayTell),
    ].map(asData),
    '',
    ...environment(),
  ].join('\n')
