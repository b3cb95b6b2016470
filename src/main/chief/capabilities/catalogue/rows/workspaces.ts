// biome-ignore-all lint/suspicious/noTemplateCurlyInString: a call fills the placeholders in
import type { CapabilityDescriptor } from '../types.ts'
import { leaveToUser, param, press } from './parts.ts'

/**
 * Shared by the three rows that act on one workspace. Its reference becomes the end of a control
 * id, as in settings.destroy-files.${workspace}, so the button belongs to that workspace and no
 * other. The name has to match the placeholder in all three ids.
 */
const workspace = param('workspace', 'workspaceRef', 'the registered workspace, by name or id')

/**
 * Switching, removing and destroying take the same two presses to the Workspace tab and differ in
 * the control at which they stop. All three have the gate 'destructive' and end in leaveToUser, so
 * no step here presses the final button: switching relaunches the application, and destroying also
 * asks for a typed name that only the user may enter. Replacing leaveToUser with press would take
 * that decision away from them. Only the listing is marked as read.
 */
export const WORKSPACE_ROWS: readonly CapabilityDescriptor[] = [
  {
    id: 'workspaces.view',
    title: 'View workspaces',
    description: 'Opens Settings → Workspace and reads the registered workspaces.',
    gate: 'none',
    read: true,
    params: [],
    steps: [press('app.openSettings', 'settings-open'), press('settings.workspace', 'workspaces')],
  },
  {
    id: 'workspace.switch',
    title: 'Switch workspace',
    description:
      "Opens Settings → Workspace and stops at the workspace's switch button; the user confirms by pressing it. Switching relaunches the application. The workspace must not be the active one.",
    gate: 'destructive',
    params: [workspace],
    steps: [
      press('app.openSettings', 'settings'),
      press('settings.workspace', 'workspace'),
      leaveToUser('settings.switch-relaunches.${workspace}', 'switching relaunches the app — you confirm'),
    ],
  },
  {
    id: 'workspace.removeFromRegistry',
    title: 'Remove a workspace from the registry',
    description:
      "Opens Settings → Workspace and stops at the button that takes the workspace off the list; the user confirms by pressing it. The workspace's files stay on disk.",
    gate: 'destructive',
    params: [workspace],
    steps: [
      press('app.openSettings', 'settings'),
      press('settings.workspace', 'workspace'),
      leaveToUser(
        'settings.remove-from-registry.${workspace}',
        'destructive — removes the workspace from the registry; you confirm',
      ),
    ],
  },
  {
    id: 'workspace.destroy',
    title: 'Destroy a workspace',
    description:
      "Opens Settings → Workspace and stops at the button that destroys the workspace's files; the user confirms by pressing it and typing the workspace's name. This can't be undone. The workspace must not be the active one.",
    gate: 'destructive',
    params: [workspace],
    steps: [
      press('app.openSettings', 'settings'),
      press('settings.workspace', 'workspace'),
      leaveToUser(
        'settings.destroy-files.${workspace}',
        'IRREVERSIBLE — destroys workspace files; typed-name confirm is human-only',
      ),
    ],
  },
]
