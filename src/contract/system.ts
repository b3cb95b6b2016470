import type { OkResult } from './results.ts'

/** Which system agents rest: none, chief and HR agent, or the memory manager as well. */
export type PauseState = '' | 'chief+hr' | 'all'

export interface SystemRequests {
  'system:ping': () => { ok: true; timestamp: string; registeredChannels: string[] }
  'system:testDispatch': (
    agentId: string,
    /** The one that the user chose by hand, if any. */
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
