/*
 * Remembers which classes of action a user allows for good, each for one workspace and one
 * application. grantClass asks isGrantableClass first and writes a row unless a live one exists;
 * hasStandingGrant answers from these rows. Revoking only sets a time, so a query for what holds
 * now needs LIVE.
 */
import { randomUUID } from 'node:crypto'
import type { ClassGrant } from '../../../contract/index.ts'
import { broadcastToRenderer } from '../../frame/messages/index.ts'
import { db, table, value } from '../../frame/storage/index.ts'
import { isClassifiedAction, leavesWindow } from './rules.ts'
import { isTerminal } from './terminals.ts'

/** What the user chose not to be asked about any more. A revoked one stays in the table. */
const grants = table<ClassGrant>('cu_class_grants', {
  id: value(),
  workspaceId: value(),
  actionClass: value(),
  targetApp: value(),
  grantedAt: value(),
  grantedTaskId: value(),
})
/**
 * Starts with AND because it follows another condition.
 */
const LIVE = 'AND revoked_at IS NULL'

type Grantable = { readonly ok: true } | { readonly ok: false; readonly reason: string }

function isGrantableClass(actionClass: string, targetApp: string): Grantable {
  // Has to come first: in a terminal, even a class that is classified elsewhere, such as 'type',
  // is refused.
  if (isTerminal(targetApp)) {
    return { ok: false, reason: 'each command in a terminal can do something else, so none is remembered' }
  }
  if (actionClass.startsWith('window:')) {
    const reason = 'window-scope approvals are specific to one task and are not remembered'
    return { ok: false, reason }
  }
  if (actionClass.startsWith('key:')) {
    const combo = actionClass.slice('key:'.length)
    // On a Mac, 'key:cmd+z' passes as 'cmd+z', while 'key:cmd+q' is refused.
    if (!leavesWindow(combo)) return { ok: true }
    return { ok: false, reason: `'${combo}' is app-switching or destructive-class and is never remembered` }
  }
  if (isClassifiedAction(actionClass)) return { ok: true }
  return { ok: false, reason: `'${actionClass}' is not a classified action` }
}

/** Lets later tasks do what the user has allowed for good, if that may be remembered at all. */
export function grantClass(
  workspaceId: string,
  actionClass: string,
  targetApp: string,
  grantedTaskId: string,
): { readonly granted: true } | { readonly granted: false; readonly reason: string } {
  const grantable = isGrantableClass(actionClass, targetApp)
  if (!grantable.ok) return { granted: false, reason: grantable.reason }
  // A repeated grant changes nothing and announces nothing, but still counts as granted.
  if (!hasStandingGrant(workspaceId, actionClass, targetApp)) {
    const grantedAt = new Date().toISOString()
    grants.insert({ id: randomUUID(), workspaceId, actionClass, targetApp, grantedAt, grantedTaskId })
    announce()
  }
  return { granted: true }
}

/**
 * Looks at the terminal again, since a row may have come into the table without grantClass.
 */
export const hasStandingGrant = (workspaceId: string, actionClass: string, targetApp: string): boolean =>
  !isTerminal(targetApp) && grants.where({ workspaceId, actionClass, targetApp }, LIVE).length > 0

/**
 * rowid puts grants of the same millisecond in order, the newest first.
 */
export const listClassGrants = (workspaceId: string): ClassGrant[] =>
  grants.where({ workspaceId }, `${LIVE} ORDER BY granted_at DESC, rowid DESC`)

/** Whether there was one to revoke. */
export function revokeClassGrant(id: string): boolean {
  // LIVE keeps a second revocation from overwriting the time of the first.
  const revoked = db.run(`UPDATE cu_class_grants SET revoked_at = ? WHERE id = ? ${LIVE}`, [
    new Date().toISOString(),
    id,
  ])
  if (revoked > 0) announce()
  return revoked > 0
}

const announce = () => broadcastToRenderer('ui:stateChanged', { domain: 'governance' })
