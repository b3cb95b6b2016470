import type { CapabilityDescriptor, DescriptorStep } from './types.ts'

interface Control {
  readonly id: string
  readonly takes?: 'text to enter' | 'option to choose'
  /** Only led up to: pressing it is left to the user. */
  readonly destructive?: true
}

interface Surface {
  readonly name: string
  /** The control that brings the surface up; the main window's frame is always there. */
  readonly opener?: string
  readonly controls: readonly Control[]
}

const button = (id: string): Control => ({ id })
const field = (id: string): Control => ({ id, takes: 'text to enter' })
const select = (id: string): Control => ({ id, takes: 'option to choose' })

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
      button('app.toggle-show-user-menu'),
      button('app.openSettings'),
      button('app.spawn'),
      button('chief.tab.close.t0'),
      button('chief.tab.t0'),
      button('chief.conversations'),
      button('chief.new-conversation'),
      button('app.play-click-3.telemetry'),
      button('app.play-click-3.memory'),
      button('app.play-click-3.workspace'),
      button('app.play-click-3.dashboard'),
      button('app.play-click-3.workflows'),
      button('app.play-click-3.events'),
      button('app.play-click-3.approvals'),
      button('app.play-click-3.teach'),
      button('projectSwitcher.toggle-open'),
      button('chief.ctrl'),
    ],
  },
  view('telemetry', [
    button('app.play-click.all'),
    button('app.play-click.running'),
    button('app.play-click.done'),
    button('app.play-click.error'),
    button('app.play-click.deleted'),
    button('app.secondary-tab-3'),
    field('app.dispatch-a-task-to-your-agents-shi'),
    button('app.play-click-2'),
    select('app.output-type'),
    button('app.optimize-prompt-with-ai-magic-wand'),
    select('app.dispatch-agent'),
    select('app.dispatch-provider'),
    select('app.dispatch-model'),
    button('app.provider'),
  ]),
  view('memory', [
    button('app.secondary-tab'),
    button('app.new-note'),
    button('app.finder-3'),
    field('app.search-notes'),
  ]),
  view('workspace', [button('app.open-in-finder-2')]),
  view('dashboard', [button('app.open-console')]),
  view('workflows', [
    button('workflows.generate-a-workflow-from-descripti'),
    button('workflows.toggle-creating'),
  ]),
  view('events', [{ id: 'app.events-clear', destructive: true }]),
  view('approvals', [
    button('approvals.toggle-show-resolved'),
    button('approvals.refresh'),
    button('skillAcq.ctrl'),
  ]),
  view('teach', [select('teach.agent'), field('teach.domain'), button('teach.source')]),
  {
    name: 'settings',
    opener: 'app.openSettings',
    controls: [
      button('settings.close'),
      button('settings.providers'),
      button('settings.tab.agents'),
      button('settings.skills'),
      button('settings.connections'),
      button('settings.memory'),
      button('settings.security'),
      button('settings.sound'),
      button('settings.backup'),
      button('settings.governance'),
      button('settings.system-agents'),
      button('settings.control'),
    ],
  },
]

function lastStep({ id, takes, destructive }: Control): DescriptorStep {
  if (destructive) return { controlId: id, handoff: true, note: 'destructive — you confirm it' }
  return { controlId: id, checkpoint: 'done', ...(takes && { inputParam: 'value' }) }
}

const row = (surface: Surface, control: Control): CapabilityDescriptor => ({
  id: control.id,
  title: control.id,
  description: `Drive the '${control.id}' control on ${surface.name}.`,
  gate: control.destructive ? 'destructive' : 'none',
  params: control.takes
    ? [{ name: 'value', type: 'string', required: true, description: control.takes }]
    : [],
  steps: [
    ...(surface.opener ? [{ controlId: surface.opener, checkpoint: 'surface' }] : []),
    lastStep(control),
  ],
})

export const AUTO_DESCRIPTORS: readonly CapabilityDescriptor[] = SURFACES.flatMap(surface =>
  surface.controls.map(control => row(surface, control)),
)
