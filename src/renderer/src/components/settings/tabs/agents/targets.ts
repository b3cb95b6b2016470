import type { Agent } from '../../../../../../contract/index.ts'
import { useKept } from '../../kept.tsx'

/** What the wizard is open for: a new agent, or an agent as it was when its edit began; null if it is closed. */
export const useWizardTarget = () => useKept<'new' | Agent | null>('agents.wizard', null)

/** Whether the user has entered something in the open wizard. What the chief has entered doesn't count. */
export const useEntered = () => useKept('agents.entered', false)

/** The id of the agent whose files are open below the list. */
export const useFilesTarget = () => useKept<string | null>('agents.files', null)
