import { randomUUID } from 'node:crypto'
import type { SparedAction } from '../../../contract/index.ts'
import { broadcastToRenderer } from '../../frame/messages/index.ts'
import { db, table, value } from '../../frame/storage/index.ts'
import { getPlatformCredential, nameOfService } from '../../services/connections/index.ts'
import { type Action, calledIn } from './action.ts'

/** The actions for which the user doesn't want to be asked again, each in one account. */
const spared = table<Omit<SparedAction, 'account'> & { readonly called: string }>('spared_actions', {
  id: value(),
  credentialId: value(),
  platformId: value(),
  action: value(),
  called: value(),
  sparedAt: value(),
})

export const isSpared = ({ credentialId, platformId, name: action }: Action): boolean =>
  spared.where({ credentialId, platformId, action }).length > 0

export function spare(given: Action): void {
  if (isSpared(given)) return
  const { credentialId, platformId, name: action } = given
  const sparedAt = new Date().toISOString()
  spared.insert({ id: randomUUID(), credentialId, platformId, action, called: calledIn(given), sparedAt })
  announce()
}

/** These actions, without those in accounts that were removed. */
export const listSpared = (): SparedAction[] =>
  spared.where({}, 'ORDER BY spared_at DESC').flatMap(({ called, ...each }) => {
    const { alias } = getPlatformCredential(each.credentialId) ?? {}
    const account = `${nameOfService(each.platformId)}, ${alias}`
    return alias === undefined ? [] : { ...each, action: called || each.action, account }
  })

/** The user is asked about this action again from now on. Answers whether it was in the list. */
export function askAgain(id: string): boolean {
  const isGone = db.run('DELETE FROM spared_actions WHERE id = ?', [id]) > 0
  if (isGone) announce()
  return isGone
}

const announce = () => broadcastToRenderer('ui:stateChanged', { domain: 'governance' })
