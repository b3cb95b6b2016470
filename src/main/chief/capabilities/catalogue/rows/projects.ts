// biome-ignore-all lint/suspicious/noTemplateCurlyInString: a call fills the placeholders in
import type { CapabilityDescriptor } from '../types.ts'
import { fill, leaveToUser, param, press } from './parts.ts'

/**
 * Describes how projects and clients are created, renamed, switched, listed and deleted in the
 * project switcher, which each row opens before anything else. Creating and renaming go on to a
 * form or an input, fill in the name and press a button to finish. Deleting stops after the
 * switcher is open and hands the delete button to the user. The parameter declared here serves the
 * rows for one existing project, and its name has to match `${project}` in their control ids.
 */
const project = param('project', 'projectRef', 'the project, by name or id')

/**
 * Renaming puts the same project into three ids in a row, for the edit button, the input and the
 * save button, so all of them stay on one entry. The name is typed before the save is pressed, and
 * the row counts as `changes`, as does switching, because neither states an effect nor ends in a
 * handoff. The create rows state `adds` to be told apart from that. The two forms have save
 * buttons of their own, `projectSwitcher.add` for a project and `projectSwitcher.add-3` for a
 * client, which are not interchangeable.
 */
export const PROJECT_ROWS: readonly CapabilityDescriptor[] = [
  {
    id: 'project.create',
    title: 'Create a project',
    description: 'Opens the project switcher and adds a personal project with the given name.',
    gate: 'none',
    effect: 'adds',
    params: [param('name', 'string', "the new project's name")],
    steps: [
      press('projectSwitcher.toggle-open', 'switcher-open'),
      press('projectSwitcher.new-personal-project', 'form'),
      fill('projectSwitcher.project-name', 'name', 'name-filled'),
      press('projectSwitcher.add', 'created'),
    ],
  },
  {
    id: 'project.update',
    title: 'Rename a project',
    description: 'Opens the project switcher and gives the project a new name.',
    gate: 'none',
    params: [project, param('name', 'string', 'the new name')],
    steps: [
      press('projectSwitcher.toggle-open', 'switcher-open'),
      press('projectSwitcher.edit.${project}', 'editing'),
      fill('projectSwitcher.rename.${project}', 'name', 'name-typed'),
      press('projectSwitcher.rename-save.${project}', 'renamed'),
    ],
  },
  {
    id: 'project.delete',
    title: 'Delete a project',
    description:
      "Opens the project switcher and stops at the project's delete button; the user confirms by pressing it. A deleted project can be restored.",
    gate: 'destructive',
    params: [project],
    steps: [
      press('projectSwitcher.toggle-open', 'switcher-open'),
      leaveToUser('projectSwitcher.delete.${project}', 'destructive (soft-delete, restorable) — you confirm'),
    ],
  },
  {
    id: 'project.switch',
    title: 'Switch project context',
    description:
      'Opens the project switcher and makes the project the active context. The default workspace is none: use projectSwitcher.default-workspace.',
    gate: 'none',
    params: [project],
    steps: [
      press('projectSwitcher.toggle-open', 'switcher'),
      press('projectSwitcher.select.${project}', 'switched'),
    ],
  },
  {
    id: 'projects.view',
    title: 'View projects',
    description: 'Opens the project switcher and reads the clients and projects in it.',
    gate: 'none',
    read: true,
    params: [],
    steps: [press('projectSwitcher.toggle-open', 'projects')],
  },
  {
    id: 'client.create',
    title: 'Create a client',
    description: 'Opens the project switcher and adds a client with the given name.',
    gate: 'none',
    effect: 'adds',
    params: [param('name', 'string', "the new client's name")],
    steps: [
      press('projectSwitcher.toggle-open', 'switcher-open'),
      press('projectSwitcher.new-client', 'form'),
      fill('projectSwitcher.client-name', 'name', 'name-filled'),
      press('projectSwitcher.add-3', 'created'),
    ],
  },
  {
    id: 'client.delete',
    title: 'Delete a client',
    description:
      "Opens the project switcher and stops at the client's delete button; the user confirms by pressing it. The client's projects go with it; all of them can be restored.",
    gate: 'destructive',
    params: [param('client', 'clientRef', 'the client, by name or id')],
    steps: [
      press('projectSwitcher.toggle-open', 'switcher-open'),
      leaveToUser(
        'projectSwitcher.delete-client.${client}',
        'destructive (soft-delete + cascade, restorable) — you confirm',
      ),
    ],
  },
]
