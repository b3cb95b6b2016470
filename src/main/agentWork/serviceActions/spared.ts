import { randomUUID } from 'node:crypto'
import type { SparedAction } from '../../../contract/index.ts'
import { broadcastToRenderer } from '../../frame/messages/index.ts'
import { db, flag, table, value } from '../../frame/storage/index.ts'
import { getPlatformCredential, nameOfService } from '../../services/connections/index.ts'
import { type Action, actionNameForUser } from './action.ts'

/** The actions for which the user doesn't want to be asked again, each in one account. */
const spared = table<Omit<SparedAction, 'account'> & { readonly called: string }>('spared_actions', {
  id: value(),
  credentialId: value(),
  platformId: value(),
  action: value(),
  called: value(),
  inWorkflows: flag(),
  sparedAt: value(),
})

/**
 * Whether the user has ticked this action. What a workflow sends may follow from a stranger's mail, so only a tick at one
 * of its steps counts there.
 */
export const isQuestionSpared = (action: Action, isStep: boolean): boolean =>
  spared.where({ ...placeOf(action), inWorkflows: isStep || undefined }).length > 0

export function askNoMoreAbout(action: Action, isStep: boolean): void {
  if (isQuestionSpared(action, isStep)) return
  const place = placeOf(action)
  const sparedAt = new Date().toISOString()
  db.transaction(() => {
    // One that is there counts for tasks alone, and this one for both.
    for (const { id } of spared.where(place)) spared.remove(id)
    spared.insert({
      id: randomUUID(),
      ...place,
      called: actionNameForUser(action),
      inWorkflows: isStep,
      sparedAt,
    })
  })
  announce()
}

const placeOf = ({ credentialId, platformId, name: action }: Action) => ({ credentialId, platformId, action })

/** These actions, without those in accounts that were removed. */
export const listSparedActions = (): SparedAction[] =>
  spared.where({}, 'ORDER BY spared_at DESC').flatMap(({ called, ...each }) => {
    const { alias } = getPlatformCredential(each.credentialId) ?? {}
    const account = `${nameOfService(each.platformId)}, ${alias}`
    return alias === undefined ? [] : { ...each, action: called || each.action, account }
  })

/** The user is asked about this action again from now on. Answers whether it was in the list. */
export function askAgainAbout(id: string): boolean {
  const isGone = db.run('DELETE FROM spared_actions WHERE id = ?', [id]) > 0
  if (isGone) announce()
  return isGone
}

/** Asks again about all that a server does, since it is gone. Another one can be called so later, and belong to somebody else. */
export function askAgainAboutServer(credentialId: string, platformId: string): void {
  for (const { id } of spared.where({ credentialId, platformId })) askAgainAbout(id)
}

const announce = () => broadcastToRenderer('ui:stateChanged', { domain: 'governance' })
