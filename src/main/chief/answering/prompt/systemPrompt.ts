import type { AwarenessFeed } from '../../../../contract/index.ts'
import { DEFAULT_WS_ID } from '../../../frame/storage/index.ts'
import { actionLogSection } from '../../capabilities/index.ts'
import { disarmCalls } from '../screening/index.ts'
import { awarenessSection } from './awareness.ts'
import { buildDescriptorPrompt } from './capabilities.ts'
import { buildGroundingContext } from './grounding.ts'
import {
  aboutUser,
  CONTROL_OFF,
  conduct,
  environment,
  globalMemorySection,
  LANGUAGE,
  toneOf,
} from './instructions.ts'

/** What the chief's prompt tells besides what holds for every chief and what the workspace says by itself. */
export interface PromptParts {
  readonly agentName: string
  readonly personality: string
  /** The summary of all agents' recent work. */
  readonly globalMemory: string
  readonly awareness: AwarenessFeed
  /** What the chief has noted about its user. */
  readonly userProfile: string
  /** What its files say about itself: the user's rules, and what it has learned. */
  readonly ownFiles: string
  readonly inAppControl: boolean
  /** The chief's own file of what it has done. */
  readonly ownMemory: string
  /** For models that can't hold it all. */
  readonly isShort: boolean
  /** Which agents' work is told, by its request. All of it when absent. */
  readonly isNamed?: ((request: string) => boolean) | undefined
}

/**
 * Who the chief is and what it can do, then what is true in the workspace at this moment. What changes most often comes
 * last: a server on this computer reads anew whatever follows the first letter that differs. Agents' work is marked as
 * theirs.
 */
export const buildChiefSystemPrompt = ({
  agentName,
  personality,
  globalMemory: memoryOfAll,
  awareness,
  userProfile,
  ownFiles,
  inAppControl,
  ownMemory,
  isShort,
  isNamed,
}: PromptParts): string =>
  [
    `You are ${agentName}, the Chief agent — the apex system orchestrator for this DuvevOV workspace. You have the same capabilities inside DuvevOV as the user, executed through capability actions with the user's standing consent gates.`,
    '',
    toneOf(personality),
    LANGUAGE,
    '',
    ...conduct(),
    ...(inAppControl ? [buildDescriptorPrompt(isShort)] : CONTROL_OFF),
    '',
    ...[
      ...aboutUser(userProfile),
      ...(ownFiles ? ['', ownFiles] : []),
      buildGroundingContext({ workspaceId: DEFAULT_WS_ID, isShort, isNamed }),
      '',
      ...globalMemorySection(memoryOfAll),
      '',
      actionLogSection(ownMemory, isShort),
      '',
      ...awarenessSection(awareness),
    ].map(disarmCalls),
    '',
    ...environment(isShort),
  ].join('\n')
