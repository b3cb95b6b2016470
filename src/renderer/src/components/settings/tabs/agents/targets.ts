import type { Agent } from '../../../../../../contract/index.ts'
import { useKept } from '../../kept.tsx'

/** Whom the wizard is open for: a new agent, one as it was when its edit began, or nobody. */
export const useWizardTarget = () => useKept<'new' | Agent | null>('agents.wizard', null)

/** The user has entered something in the open wizard. What the chief has entered doesn't count. */
export const useEntered = () => useKept('agents.entered', false)

/** The id of the agent whose files are open under the list. */
export const useFilesTarget = () => useKept<string | null>('agents.files', null)
