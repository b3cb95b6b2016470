import { listClassGrants, revokeClassGrant } from '../computerUse/index.ts'
import { handle } from '../messages/index.ts'
import { getComputerUseEnabled, setComputerUseEnabled } from '../settings/index.ts'
import { renderConstitutionMarkdownPublic } from './constitution.ts'
import { checkDispatch } from './dispatch.ts'
import { openPermissionSettings } from './permissionSettings.ts'
import {
  amendPolicy,
  createPolicy,
  getPolicy,
  listPolicies,
  listPolicyAudit,
  ratifyPolicy,
  revokePolicy,
} from './policies.ts'
import { renderPolicyMarkdown } from './policyMarkdown.ts'

export function registerGovernanceHandlers(): void {
  handle('governance:constitution', renderConstitutionMarkdownPublic)
  handle('governance:policy:create', createPolicy)
  handle('governance:policy:ratify', ratifyPolicy)
  handle('governance:policy:revoke', revokePolicy)
  handle('governance:policy:amend', amendPolicy)
  handle('governance:policy:list', listPolicies)
  handle('governance:policy:get', getPolicy)
  handle('governance:policy:audit', listPolicyAudit)
  handle('governance:policy:render', id => {
    const policy = getPolicy(id)
    return policy && renderPolicyMarkdown(policy)
  })
  handle('governance:dispatch:check', checkDispatch)
  handle('governance:computerUse:getEnabled', getComputerUseEnabled)
  handle('governance:computerUse:setEnabled', enabled => {
    setComputerUseEnabled(enabled)
    return getComputerUseEnabled()
  })
  handle('governance:computerUse:openPermissionSettings', openPermissionSettings)
  handle('governance:cuGrants:list', listClassGrants)
  handle('governance:cuGrants:revoke', revokeClassGrant)
}
