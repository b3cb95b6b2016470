/*
 * Turns a table of window controls into capability rows, one for each control. The table groups
 * controls by the surface they appear on, and small builders supply the effect and the kind of
 * input. Each pair of surface and control then becomes a descriptor whose steps open the surface,
 * if it needs opening, and drive the control. The rows are built once, when the module loads, in
 * the order of the table. A control's id becomes its row's id, so it has to be unique across all
 * surfaces, not just within its own.
 */
import { OUTPUT_TYPES, param } from './rows/parts.ts'
import type { CapabilityDescriptor, CapabilityEffect, DescriptorStep } from './types.ts'

interface Control {
  readonly id: string
  /** What pressing or filling it does, in the user's words. */
  readonly title: string
  /**
   * Does two jobs: its presence gives the row a 'value' parameter and the step an input, and its
   * text becomes that parameter's description. Without it the control is simply pressed.
   */
  readonly takes?: 'text to enter' | 'option to choose'
  /** The options, if they are always the same. */
  readonly options?: readonly string[]
  /** Set if the chief may only lead the user to the control, who then presses it. */
  readonly destructive?: true
  readonly effect: CapabilityEffect
}

/**
 * The path to a control is one opener deep. An opener can itself be listed as a control elsewhere:
 * 'app.openSettings' is a row of the cockpit and also the first step of every settings row.
 */
interface Surface {
  readonly name: string
  /** The control that opens the surface. The main window's own frame needs none. */
  readonly opener?: string
  readonly controls: readonly Control[]
}

const button = (id: string, title: string, effect: CapabilityEffect): Control => ({ id, title, effect })
/**
 * Used for whatever only changes what is on view, so closing a tab, filtering tasks and refreshing
 * a list count as 'shows' too.
 */
const opener = (id: string, title: string) => button(id, title, 'shows')
/** A field. Filling it in neither sends nor saves anything. */
const field = (id: string, title: string): Control => ({ ...opener(id, title), takes: 'text to enter' })
/**
 * Leave the options out when they vary, as with agents or models. The row then has no enum, and
 * the value is described only as an option to choose.
 */
const select = (id: string, title: string, options?: readonly string[]): Control => ({
  ...opener(id, title),
  takes: 'option to choose',
  options,
})

/**
 * Derives both label and opener from one name: 'memory' gives 'view:memory' and
 * 'app.play-click-3.memory'. The name therefore has to match the ending of the control's id; the
 * label only appears in descriptions.
 */
const view = (name: string, controls: readonly Control[]): Surface => ({
  name: `view:${name}`,
  opener: `app.play-click-3.${name}`,
  controls,
})

/**
 * Controls that the chief may press one at a time. Missing on purpose: the chat's own field and send button,
 * since the chief never speaks in the user's name, and every switch and consent that is the user's alone.
 */
const SURFACES: readonly Surface[] = [
  {
    name: 'cockpit',
    controls: [
      opener('app.toggle-show-user-menu', 'Open the user menu'),
      opener('app.openSettings', 'Open the settings'),
      opener('chief.tab.close.t0', 'Close the first conversation'),
      opener('chief.tab.t0', 'Show the first conversation'),
      opener('chief.conversations', 'Open the list of conversations'),
      opener('chief.new-conversation', 'Begin a new conversation'),
      opener('app.play-click-3.telemetry', 'Open Telemetry'),
      opener('app.play-click-3.memory', 'Open Memory'),
      opener('app.play-click-3.workspace', 'Open Workspace'),
      opener('app.play-click-3.dashboard', 'Open Dashboard'),
      opener('app.play-click-3.workflows', 'Open Workflows'),
      opener('app.play-click-3.events', 'Open Events'),
      opener('app.play-click-3.approvals', 'Open Approvals'),
      opener('app.play-click-3.teach', 'Open Teach'),
      opener('projectSwitcher.toggle-open', 'Open the list of projects'),
      opener('chief.ctrl', 'Go to the latest message'),
    ],
  },
  {
    name: 'projectSwitcher',
    opener: 'projectSwitcher.toggle-open',
    controls: [
      button('projectSwitcher.default-workspace', 'Leave the project for the default workspace', 'changes'),
    ],
  },
  view('telemetry', [
    opener('app.play-click.all', 'Show all tasks'),
    opener('app.play-click.running', 'Show the running tasks'),
    opener('app.play-click.done', 'Show the finished tasks'),
    opener('app.play-click.error', 'Show the failed tasks'),
    opener('app.play-click.deleted', 'Show the deleted tasks'),
    opener('app.secondary-tab-3', 'Go back to the top of all tasks'),
    field('app.dispatch-a-task-to-your-agents-shi', 'Write a request into the dispatch bar'),
    button('app.play-click-2', 'Send the request in the dispatch bar', 'starts'),
    select('app.output-type', 'Choose what the dispatch bar makes', OUTPUT_TYPES),
    button(
      'app.optimize-prompt-with-ai-magic-wand',
      'Have the request in the dispatch bar written out in full',
      'starts',
    ),
    select('app.dispatch-agent', 'Choose the agent in the dispatch bar'),
    select('app.dispatch-provider', 'Choose the provider in the dispatch bar'),
    select('app.dispatch-model', 'Choose the model in the dispatch bar'),
    opener('app.provider', 'Open the providers from Telemetry'),
  ]),
  view('memory', [
    opener('app.secondary-tab', 'Show all notes'),
    opener('app.new-note', 'Open the form for a new note'),
    opener('app.finder-3', 'Open the folder of the notes'),
    field('app.search-notes', 'Search the notes'),
  ]),
  view('workspace', [opener('app.open-in-finder-2', 'Open the folder of the workspace')]),
  view('dashboard', [opener('app.open-console', 'Open the list of the providers’ consoles')]),
  view('workflows', [
    opener('workflows.generate-a-workflow-from-descripti', 'Open the form that generates a workflow'),
    opener('workflows.toggle-creating', 'Begin a new workflow'),
  ]),
  view('events', [
    { id: 'app.events-clear', title: 'Clear the events', effect: 'changes', destructive: true },
  ]),
  view('approvals', [
    opener('approvals.toggle-show-resolved', 'Show or hide what is resolved'),
    opener('approvals.refresh', 'Read the approvals anew'),
  ]),
  view('teach', [
    select('teach.agent', 'Choose the agent to be taught'),
    field('teach.domain', 'Write down what is to be taught'),
    button('teach.source', 'Source a curriculum', 'starts'),
  ]),
  {
    name: 'settings',
    opener: 'app.openSettings',
    controls: [
      opener('settings.close', 'Close the settings'),
      opener('settings.providers', 'Open Settings → Providers'),
      opener('settings.tab.agents', 'Open Settings → Agents'),
      opener('settings.skills', 'Open Settings → Skills'),
      opener('settings.connections', 'Open Settings → Connections'),
      opener('settings.memory', 'Open Settings → Memory'),
      opener('settings.security', 'Open Settings → Security'),
      opener('settings.sound', 'Open Settings → Sound'),
      opener('settings.backup', 'Open Settings → Backup'),
      opener('settings.governance', 'Open Settings → Governance'),
      opener('settings.system-agents', 'Open Settings → System Agents'),
      opener('settings.control', 'Open Settings → Control'),
    ],
  },
]

/**
 * A row ends in one of two ways: the user presses the control, or the chief drives it and a
 * checkpoint named 'done' records the result. The catalogue's test demands one or the other of
 * every last step.
 */
function lastStep({ id, takes, destructive }: Control): DescriptorStep {
  // Returns before any input is attached. A control that is destructive and also takes a value
  // would declare a parameter that no step uses, which the test reports.
  if (destructive) return { controlId: id, handoff: true, note: 'destructive — you confirm it' }
  // Spreading undefined adds nothing, so a plain button gets no inputParam key at all. The name
  // 'value' has to match the parameter that row declares.
  return { controlId: id, checkpoint: 'done', ...(takes && { inputParam: 'value' }) }
}

/**
 * For 'teach.agent' this gives two steps, 'app.play-click-3.teach' with checkpoint 'surface' and
 * then 'teach.agent' with checkpoint 'done' and the input 'value'. For 'app.events-clear' it gives
 * the gate 'destructive', no parameters, and a second step handed to the user. A cockpit control
 * has no opener and so just one step. The parameter gets an enum only when the options are fixed,
 * as for 'app.output-type'.
 */
const row = (surface: Surface, control: Control): CapabilityDescriptor => ({
  id: control.id,
  title: control.title,
  description: `${control.title}. Drive the '${control.id}' control on ${surface.name}.`,
  gate: control.destructive ? 'destructive' : 'none',
  effect: control.effect,
  params: control.takes
    ? [
        {
          ...param('value', 'string', control.takes),
          ...(control.options && { enum: control.options }),
        },
      ]
    : [],
  steps: [
    ...(surface.opener ? [{ controlId: surface.opener, checkpoint: 'surface' }] : []),
    lastStep(control),
  ],
})

/**
 * Adding a control to the table is enough to add its row here. A row written by hand under the
 * same id takes its place in the merged catalogue.
 */
export const AUTO_DESCRIPTORS: readonly CapabilityDescriptor[] = SURFACES.flatMap(surface =>
  surface.controls.map(control => row(surface, control)),
)
