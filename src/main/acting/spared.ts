import { randomUUID } from 'node:crypto'
import type { SparedAction } from '../../contract/index.ts'
import { getPlatformCredential, nameOfService } from '../connections/index.ts'
import { broadcastToRenderer } from '../messages/index.ts'
import { db, table, value } from '../storage/index.ts'
import type { Action } from './action.ts'

/** What the user has ticked not to be asked about again: one action in one account. */
const spared = table<Omit<SparedAction, 'account'>>('spared_actions', {
  id: value(),
  credentialId: value(),
  platformId: value(),
  action: value(),
  sparedAt: value(),
})

export const isSpared = ({ credentialId, platformId, name: action }: Action): boolean =>
  spared.where({ credentialId, platformId, action }).length > 0

export function spare(given: Action): void {
  if (isSpared(given)) return
  const { credentialId, platformId, name: action } = given
  spared.insert({ id: randomUUID(), credentialId, platformId, action, sparedAt: new Date().toISOString() })
  announce()
}

/** Those of removed accounts are of no use any more. */
export const listSpared = (): SparedAction[] =>
  spared.where({}, 'ORDER BY spared_at DESC').flatMap(each => {
    const { alias } = getPlatformCredential(each.credentialId) ?? {}
    return alias === undefined ? [] : { ...each, account: `${nameOfService(each.platformId)}, ${alias}` }
  })

/** Has the user asked again. Answers whether there was anything to take back. */
export function askAgain(id: string): boolean {
  const isGone = db.run('DELETE FROM spared_actions WHERE id = ?', [id]) > 0
  if (isGone) announce()
  return isGone
}

const announce = () => broadcastToRenderer('ui:stateChanged', { domain: 'governance' })
