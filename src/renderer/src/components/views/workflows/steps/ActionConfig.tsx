/*
 * Draws the form for an action step and saves it in two parts. The stored fields are overlaid with
 * the unsaved edits, and the result fills both the controls and the patch for the step. The target
 * of the next step is not in that patch, because it belongs to a connection: it is kept among the
 * edits and applied by a callback that SaveRow receives for after saving. Which connection the
 * form stands for is worked out at each render, so that lines drawn or removed elsewhere are taken
 * into account.
 */
import { useState } from 'react'
import type { StepEdge, StepOutputType, StepPatch, WorkflowStep } from '../../../../../../contract/index.ts'
import { STEP_OUTPUT_TYPES } from '../../../../../../contract/workflows.ts'
import { RegButton } from '../../../../../shared/index.ts'
import { Choice, Inp, Label, Sel, Switch } from '../form/fields.tsx'
import { useEdits } from './edits.ts'
import { PlatformAction } from './PlatformAction.tsx'
import { AgentSelect, SaveRow } from './parts.tsx'
import type { StepConfigProps } from './StepConfig.tsx'
import styles from './steps.module.css'
import { endsOf, type Target, TargetSelect, targetOf } from './targets.tsx'

/**
 * The texts are also used to recognise a preset in a stored instruction. If one is reworded,
 * instructions that begin with the old wording count as the user's own, and the next preset is put
 * in front of them.
 */
const PRESETS = [
  ['Read', 'Read the following content and provide a structured summary:'],
  ['Write', 'Write a detailed, high-quality response for the following task:'],
  ['Generate', 'Generate creative content based on the following requirements:'],
] as const

/** An instruction without the preset at its beginning. When another preset is chosen, this part stays. */
const ownWords = (instruction: string): string => {
  // “Read the following content and provide a structured summary:”, two line breaks and “Mails of
  // today” give “Mails of today”. An instruction without a preset is returned as it is, with its
  // leading blanks.
  const preset = PRESETS.find(([, text]) => instruction.startsWith(text))
  return preset ? instruction.slice(preset[1].length).trimStart() : instruction
}

const JOIN_MODES = [
  ['all', 'Wait for All'],
  ['any', 'Wait for Any'],
] as const

export function ActionConfig(props: StepConfigProps) {
  const { step, edges, agents, tools } = props
  const stored = fieldsOf(step)
  const { edits, edit } = useEdits<Edited>(step.id, stored)
  // A line that leads neither to a step nor to a workflow is left out, as it has no target to
  // show.
  const leaving = edges.filter(edge => edge.fromStepId === step.id && (edge.toStepId || edge.toWorkflowId))
  // Of several connections, it stays the same one as long as the panel is open.
  const [firstId] = useState(leaving[0]?.id)
  // The line recorded with the edit comes first, then the one from when the panel was opened. If
  // neither is found, the first line there is stands in, but not once a target has been edited:
  // the edit would otherwise move to a connection it was not meant for.
  const governed =
    leaving.find(({ id }) => id === (edits.governedId ?? firstId)) ?? (edits.target ? undefined : leaving[0])
  const incoming = edges.filter(edge => edge.toStepId === step.id).length
  // The order matters: the target comes from the governed line, and an edited one then replaces
  // it.
  const fields = { ...stored, target: targetOf(governed), ...edits }
  // The line and all that leave the step are recorded together with the target, since connect runs
  // later, when the lines may have changed.
  const aim = (target: Target) => edit({ target, governedId: governed?.id, shown: leaving })
  const { name, agentId, instruction, outputType, storeToMemory, joinMode, target } = fields
  const acts = outputType === 'PlatformAction'

  const { platformId, platformCredentialId, capabilityId, targetResourceId } = fields
  // An empty capability or resource is left out of the configuration rather than stored as an
  // empty string.
  const stepConfig = {
    platformId,
    platformCredentialId,
    ...(capabilityId && { capabilityId }),
    ...(targetResourceId && { targetResourceId }),
  }
  // Without a chosen connection to a platform, or with another output type, the configuration is
  // null. Saving after a change from PlatformAction to Text, say, therefore drops the service's
  // settings.
  const patch: StepPatch = {
    ...{ name, agentId, instructionTemplate: instruction, outputType, joinMode, storeToMemory },
    stepConfig: acts && platformCredentialId ? stepConfig : null,
  }

  // Brings the connection in line with the edited target, and returns what the tools return, or
  // undefined if there is nothing to do.
  function connect() {
    const ends = endsOf(target)
    const isChosen = ends.toStepId || ends.toWorkflowId
    // An untouched target changes no lines. Neither does a mode for which no step or workflow has
    // been picked yet, so a half-made choice leaves the present connection alone.
    if (!edits.target || (target.mode !== 'none' && !isChosen)) return
    // The id of the governed line is kept, so the new line takes its place under the same id.
    // Without such a line a new id is made.
    const id = governed?.id ?? crypto.randomUUID()
    // The ends are spread last, so whatever they contain wins over the values before them.
    const next = { id, fromStepId: step.id, branchLabel: null, inOrder: false, ...ends }
    // Past the check above, a target that isn't chosen means the mode “none”. Then the lines in
    // order go, and those that were there when the target was edited. With a and b recorded and c
    // drawn later by hand, a and b are removed and c stays.
    return isChosen
      ? tools.connect(governed ? [governed] : [], [next])
      : tools.disconnect(
          leaving.filter(line => line.inOrder || edits.shown?.some(({ id }) => id === line.id)),
        )
  }

  return (
    <>
      <h3 className="title">Action Node Config</h3>
      <Label>Step Name</Label>
      <Inp
        regId="workflows.e-g-route-email-summarise-report"
        label="Step name"
        placeholder="e.g. Route Email, Summarise Report"
        value={name}
        onChange={name => edit({ name })}
      />
      <Label>Agent</Label>
      <AgentSelect
        regId="workflows.sel"
        agents={agents}
        value={agentId}
        onChange={agentId => edit({ agentId })}
      />
      <Label>Instruction</Label>
      <div className={styles.presets}>
        {PRESETS.map(([label, text]) => (
          <RegButton
            key={label}
            regId={`workflows.instruction.${label}`}
            surface="workflows"
            className="button small"
            onClick={() => edit({ instruction: `${text}\n\n${ownWords(instruction)}` })}
          >
            {label}
          </RegButton>
        ))}
      </div>
      <Inp
        multiline
        regId="workflows.what-should-this-agent-do"
        label="Instruction"
        placeholder="What should this agent do?"
        value={instruction}
        onChange={instruction => edit({ instruction })}
      />
      <Label>Output Type</Label>
      <Sel
        regId="workflows.set-output-type"
        label="Output type"
        value={outputType}
        onChange={type => edit({ outputType: type as StepOutputType })}
      >
        {STEP_OUTPUT_TYPES.map(type => (
          <option key={type}>{type}</option>
        ))}
      </Sel>
      {(outputType === 'Audio' || outputType === 'Video') && (
        <p className={`second ${styles.hint}`}>
          Steps can’t make {outputType === 'Audio' ? 'sound' : 'videos'}: the result is a text.
        </p>
      )}
      {acts && <PlatformAction fields={fields} onChange={edit} />}
      <Switch
        regId="workflows.store-to-memory"
        label="Store result to memory vault"
        icon="layers"
        className={styles.memory}
        checked={storeToMemory}
        onChange={storeToMemory => edit({ storeToMemory })}
      />
      {incoming > 1 && (
        <>
          <Label>Join Mode ({incoming} incoming branches)</Label>
          <Choice
            regId="workflows.join-mode"
            value={joinMode}
            options={JOIN_MODES}
            onChange={joinMode => edit({ joinMode })}
          />
          {joinMode === 'any' && (
            <p className={`second ${styles.hint}`}>
              OR-join: fires on first parent completion; other parents finish unblocked.
            </p>
          )}
        </>
      )}
      <Label>Next Step</Label>
      <TargetSelect
        {...props}
        target={target}
        regIds={['workflows.target-mode', 'workflows.sel-2', 'workflows.sel-3']}
        workflowText="Workflow"
        nothing={['Select a step…', 'Select a workflow…']}
        onChange={aim}
      />
      <SaveRow {...props} regIds={['workflows.btn-4', 'workflows.delete']} patch={patch} onSaved={connect} />
    </>
  )
}

/**
 * Gives a step without a configuration empty strings, so that the service's fields are present in
 * the form in either case.
 */
const NO_SERVICE = { platformCredentialId: '', platformId: '', capabilityId: '', targetResourceId: '' }

/**
 * The empty service fields must come before the stored configuration, which would otherwise be
 * overwritten. Spreading a configuration that is null adds nothing.
 */
const fieldsOf = (step: WorkflowStep) => ({
  name: step.name,
  agentId: step.agentId,
  instruction: step.instructionTemplate,
  outputType: step.outputType,
  storeToMemory: step.storeToMemory,
  joinMode: step.joinMode,
  ...NO_SERVICE,
  ...step.stepConfig,
})

/**
 * Derived from the function, so a field added there is known to the form and its edits as well.
 */
export type ActionFields = ReturnType<typeof fieldsOf>

interface Edited extends ActionFields {
  /**
   * Kept with the edits though it is no field of the step. Its presence among them is what tells
   * connect that there is something to do.
   */
  readonly target: Target
  /** The connection that the target is for; empty for a new one. */
  readonly governedId: string
  /** The connections that there were. What is drawn afterwards stays. */
  readonly shown: readonly StepEdge[]
}
