/*
 * Binds choosing, syncing and clearing a vault, its status and its conflicts to `vault:` request
 * channels.
 */
import { request } from './members.ts'

export const vault = {
  pick: request('vault:pick'),
  getStatus: request('vault:getStatus'),
  clear: request('vault:clear'),
  sync: request('vault:sync'),
  setIncludeUserMd: request('vault:setIncludeUserMd'),
  listConflicts: request('vault:listConflicts'),
}
