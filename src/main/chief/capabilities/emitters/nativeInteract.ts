import { getPlatformAdapter } from '../../../frame/desktopAccess/index.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { expectAppsOpen } from '../../../records/governance/index.ts'
import type { CapabilityParams } from '../catalogue/index.ts'
import { approvedControl, wantedControl } from './appTarget.ts'
import { MaybeDoneError } from './emitter.ts'

export async function nativeInteract(params: CapabilityParams) {
  // The question can have waited while the user was at the switch.
  expectAppsOpen()
  const { appId, control } = approvedControl(params)
  const { action, text } = wantedControl(params)
  const result = await getPlatformAdapter().performOnElement(appId, control, action, text)
  const outcome = result.ok ? result.performed : `REFUSED: ${result.error}`
  console.log(`[Native:interact] ${action} #${control.ref} in ${appId} → ${outcome}`)
  if (result.ok) return { performed: result.performed }
  if (!result.mayBeDone) throw new ExplainedError(result.error)
  throw new MaybeDoneError(
    `${params.app} gave no clear answer. It may have been done all the same. Look at its window before doing it again.`,
  )
}
