import { shell } from 'electron'
import { askFor } from '../../frame/desktopAccess/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { broadcastToRenderer, handle } from '../../frame/messages/index.ts'
import { getComputerUseEnabled, setComputerUseEnabled } from '../../frame/settings/index.ts'
import { renderConstitutionMarkdownPublic } from './constitution.ts'
import { checkDispatch } from './dispatch.ts'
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
    broadcastToRenderer('ui:stateChanged', { domain: 'governance' })
    return getComputerUseEnabled()
  })
  handle('governance:computerUse:openPermissionSettings', openPermissionSettings)
}

/** Shows where the user lets DuvevOV control the computer or see its screen. */
export async function openPermissionSettings(pane: unknown): Promise<void> {
  if (process.platform !== 'darwin') {
    throw new ExplainedError(
      'Only macOS asks for this permission: there is nothing to allow on this computer.',
    )
  }
  const isAccess = pane === 'accessibility'
  await askFor(isAccess ? 'accessibility' : 'screen')
  const list = isAccess ? 'Privacy_Accessibility' : 'Privacy_ScreenCapture'
  await shell.openExternal(`x-apple.systempreferences:com.apple.preference.security?${list}`)
}
