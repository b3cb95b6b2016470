// biome-ignore-all lint/suspicious/noTemplateCurlyInString: a call fills the placeholders in
import { DEPARTMENTS } from '../../../../../contract/agents.ts'
import type { CapabilityDescriptor } from '../types.ts'
import { choice, command, fill, fillIfGiven, leaveToUser, optional, param, press } from './parts.ts'

/**
 * Describes, as plain data, how the agent capabilities are carried out: a row names the parameters
 * a call gives and the controls worked in turn to reach the result. Nothing runs here beyond the
 * small builders from `parts.ts`, which return step and parameter objects. Most paths open the
 * settings, move to the agents tab and then go to one agent's control; assigning a project and
 * reading trust evidence start from the agent's card instead. The registry joins these rows with
 * the others by id, and `effectOfCapability` works out a row's effect from its flags and last step
 * where it names none.
 */
const agent = param('agent', 'agentRef', 'the agent, by name or id')

/**
 * Order matters in `agent.create`: the name is filled before the first press of next, the role and
 * department after it, and four more presses lead to the save. Without a department, the
 * `fillIfGiven` step drops out and eleven of the twelve steps remain. `app.spawn` has to state
 * `shows`, since its last step is an ordinary press and would otherwise count as `changes`. In
 * `agent.readFile` the chosen value becomes part of a control id, so `Soul.md` gives
 * `settings.agent-file-tab.Soul.md`. `agent.assignProject` passes a fixed `true`, so the control
 * is told the state wanted.
 */
export const AGENT_ROWS: readonly CapabilityDescriptor[] = [
  {
    id: 'agent.create',
    title: 'Create an agent',
    description:
      "Opens Settings → Agents, goes through the new-agent wizard with the given name and role, and saves the agent. What isn't given keeps the wizard's defaults.",
    gate: 'none',
    effect: 'adds',
    params: [
      param('name', 'string', "the new agent's name"),
      param('role', 'string', 'its job title'),
      // Small models insist on departments such as “Marketing”. Without this, no agent would be hired.
      { ...optional(choice('department', DEPARTMENTS, 'its department')), otherwise: 'custom' },
    ],
    steps: [
      press('app.openSettings', 'settings-open'),
      press('settings.tab.agents', 'agents-tab'),
      press('settings.agents.newAgent', 'wizard-open'),
      fill('wizard.agent.name', 'name', 'name-filled'),
      press('wizard.agent.next', 'step-role'),
      fill('wizard.agent.jobTitle', 'role', 'role-filled'),
      fillIfGiven('wizard.agent.department', 'department'),
      press('wizard.agent.next'),
      press('wizard.agent.next'),
      press('wizard.agent.next'),
      press('wizard.agent.next', 'step-final'),
      press('wizard.agent.save', 'saved'),
    ],
  },
  {
    id: 'app.spawn',
    title: 'Open the form for a new agent',
    description:
      'Opens the new-agent wizard, which the user fills in. To create the agent, use agent.create.',
    gate: 'none',
    effect: 'shows',
    params: [],
    steps: [press('app.spawn', 'agents'), press('settings.agents.newAgent', 'wizard-open')],
  },
  {
    id: 'agent.edit',
    title: 'Edit an agent',
    description:
      "Opens the agent's editor in Settings → Agents and leaves it to the user, who makes the changes and saves them. Nothing is changed by this action itself.",
    gate: 'none',
    params: [agent],
    steps: [
      press('app.openSettings', 'settings'),
      press('settings.tab.agents', 'agents'),
      press('settings.edit.${agent}', 'editor-open'),
      leaveToUser('wizard.agent.name', 'you make the changes and save them'),
    ],
  },
  {
    id: 'agent.delete',
    title: 'Delete an agent',
    description:
      "Opens Settings → Agents and stops at the agent's delete button; the user confirms by pressing it. The agent goes, the folder with its files stays on disk.",
    gate: 'destructive',
    params: [agent],
    steps: [
      press('app.openSettings', 'settings'),
      press('settings.tab.agents', 'agents'),
      leaveToUser(
        'settings.delete.${agent}',
        'destructive — deletes the agent; its folder of files stays on disk; you confirm',
      ),
    ],
  },
  {
    id: 'agent.read',
    title: 'Read an agent',
    description: "Opens the agent's files in Settings → Agents and reads what is shown.",
    gate: 'none',
    read: true,
    params: [agent],
    steps: [
      press('app.openSettings'),
      press('settings.tab.agents'),
      press('settings.files.${agent}', 'agent-files'),
    ],
  },
  {
    id: 'agent.readFile',
    title: 'Read one of an agent’s files',
    description: "Opens one of the agent's own files in Settings → Agents and reads it.",
    gate: 'none',
    read: true,
    params: [
      agent,
      choice('file', ['Soul.md', 'Knowledge.md', 'Skills.md', 'Learn.md', 'Memory.md'], 'the file to read'),
    ],
    steps: [
      press('app.openSettings'),
      press('settings.tab.agents'),
      press('settings.files.${agent}'),
      press('settings.agent-file-tab.${file}', 'agent-file'),
    ],
  },
  {
    id: 'agent.assignProject',
    title: 'Assign an agent to a project',
    description:
      "Opens the agent's editor from its card and assigns the agent to the project. An assignment that exists already stays.",
    gate: 'none',
    params: [agent, param('project', 'projectRef', 'the project, by name or id')],
    steps: [
      press('app.edit-agent.${agent}', 'agent-editor'),
      command('app.toggle.${project}', true, 'toggled'),
    ],
  },
  {
    id: 'agents.view',
    title: 'View the agent roster',
    description: 'Opens Settings → Agents and reads the list of agents.',
    gate: 'none',
    read: true,
    params: [],
    steps: [press('app.openSettings', 'settings-open'), press('settings.tab.agents', 'agents')],
  },
  {
    id: 'agentFiles.view',
    title: 'View agent files',
    description:
      "Opens Settings → Agents, where each agent's files can be opened, and reads the list. For one agent's files use agent.read.",
    gate: 'none',
    read: true,
    params: [],
    steps: [press('app.openSettings', 'settings-open'), press('settings.tab.agents', 'agents')],
  },
  {
    id: 'trust.readEvidence',
    title: 'Read an agent’s trust evidence',
    description:
      "Expands the agent's card and reads the evidence behind its trust level, which only the user sets there.",
    gate: 'none',
    read: true,
    params: [agent],
    steps: [press('app.toggle-expanded.${agent}', 'evidence')],
  },
]
