import { getPauseState } from '../../frame/settings/index.ts'

export const PAUSED =
  '[ System agents are currently paused. Re-enable them in Settings → Governance to resume. ]'

/** Whether the user has told the chief to rest. */
export const isChiefPaused = (): boolean => ['chief+hr', 'all'].includes(getPauseState())
