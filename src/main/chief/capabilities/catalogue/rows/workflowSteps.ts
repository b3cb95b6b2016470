// biome-ignore-all lint/suspicious/noTemplateCurlyInString: a call fills the placeholders in
import { command, param, press } from './parts.ts'

export const workflow = param('workflow', 'workflowRef', 'the workflow, by name or id')

export const stepId = param('stepId', 'stepRef', 'the step, by name or id')

export const openWorkflow = [
  press('app.play-click-3.workflows', 'workflows'),
  press('workflows.selected.${workflow}', 'selected'),
]

const select = { select: true }

/** A selected node shows its settings beside the canvas. */
export const selectStep = command('canvas.node.${stepId}', select, 'node-selected')

export const selectTrigger = command('canvas.node.trigger-${workflow}', select, 'trigger-panel')

/** The run panel shows while nothing is selected: selecting the trigger and pressing it again gets there from any state. */
export const showRunPanel = [
  command('canvas.node.trigger-${workflow}', select),
  press('canvas.node.trigger-${workflow}', 'run-panel'),
]
