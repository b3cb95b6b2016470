/*
 * Reports parts of the start to the user through `reportBootCheck`. Only the workspace pointer can
 * be reported as failed here. The others pass a fixed `true`, so an error from `countProviders`
 * isn't reported but goes to the caller.
 */
import { existsSync } from 'node:fs'
import { countProviders } from '../providers/index.ts'
import { activeRoot, WORKSPACE_DIR } from '../storage/index.ts'
import { reportBootCheck } from './bootChecks.ts'

export function checkWorkspacePointer(): void {
  const root = activeRoot()
  const isInUse = root === WORKSPACE_DIR
  const detail = isInUse ? root : `${root} (db bound to ${WORKSPACE_DIR}!)`
  reportBootCheck('workspace-pointer', 'RESOLVING WORKSPACE POINTER', isInUse && existsSync(root), detail)
}

export function checkProviders(): void {
  const { all, enabled } = countProviders()
  reportBootCheck(
    'provider-registry',
    'LOADING PROVIDER REGISTRY',
    true,
    `${all} provider(s), ${enabled} enabled`,
  )
}

/** Computer use brings its statements with it; until then there are none to prepare. */
export function checkComputerUse(): void {
  reportBootCheck('cu-selfcheck', 'CU STATEMENT SELF-CHECK', true, '0 statements prepared')
}
