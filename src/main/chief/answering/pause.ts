import { CHIEF_PAUSED } from '../../../contract/chief.ts'
import { getPauseState } from '../../frame/settings/index.ts'

export const PAUSED = `[ ${CHIEF_PAUSED} ]`

/** Whether the user has told the chief to rest. */
export const isChiefPaused = (): boolean => ['chief+hr', 'all'].includes(getPauseState())
