import type { OkResult } from './results.ts'

/** Which system agents are paused: none, the chief and the HR agent, or the memory manager as well. */
export type PauseState = '' | 'chief+hr' | 'all'

export interface SystemRequests {
  'system:ping': () => { ok: true; timestamp: string; registeredChannels: string[] }
  'system:testDispatch': (
    agentId: string,
    /** The provider that the user has chosen, if any. */
    providerId?: string,
  ) => OkResult<{
    agentName: string
    agentStatus: string
    systemPrompt: string
    providerName: string
    providerVendor: string
    allowedTools: string[]
  }>
  'system:getPauseState': () => PauseState
  'system:setPauseState': (state: PauseState) => void
}
