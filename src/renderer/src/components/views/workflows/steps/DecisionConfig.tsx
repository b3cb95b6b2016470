/*
 * Edits a decision step: its name, agent and instruction, and the labelled branches that leave it.
 * What is stored is overlaid with the unsaved edits that useEdits keeps by step id, and each
 * change goes back into those edits. Nothing is written until SaveRow saves the texts and then
 * calls connect, which hands over the branches.
 */
import { Icon } from '../../../../../shared/icons.tsx'
import { RegButton } from '../../../../../shared/index.ts'
import { Inp, Label } from '../form/fields.tsx'
import { useEdits } from './edits.ts'
import { AgentSelect, SaveRow } from './parts.tsx'
import type { StepConfigProps } from './StepConfig.tsx'
import styles from './steps.module.css'
import { endsOf, type Target, TargetSelect, targetOf } from './targets.tsx'

interface Branch {
  /** The connection's id. */
  readonly key: string
  readonly label: string
  readonly target: Target
}

export function DecisionConfig(props: StepConfigProps) {
  const { step, edges, agents, tools } = props
  const leaving = edges.filter(edge => edge.fromStepId === step.id)
  const answers = leaving.flatMap(edge =>
    edge.branchLabel ? { key: edge.id, label: edge.branchLabel, target: targetOf(edge) } : [],
  )
  // Shown where no leaving connection has a label: Yes takes the target of the first connection
  // and No that of the second. With a single unlabelled connection to step B, Yes leads to B and
  // No gets the mode 'none'. The keys are made from the step's id and the label, so they stay the
  // same from one render to the next.
  const offered = ['Yes', 'No'].map((label, index) => ({
    key: `${step.id} ${label}`,
    label,
    target: targetOf(leaving[index]),
  }))
  // Only these texts are given to useEdits for comparison. A text typed back to its stored value
  // stops being an edit, while branches once changed stay one until they are saved or undone.
  const texts = { name: step.name, agentId: step.agentId, instruction: step.instructionTemplate }
  const stored = {
    ...texts,
    branches: answers.length > 0 ? answers : offered,
    /** The connections that the branches stand for. What is drawn on the canvas meanwhile isn't among them. */
    governed: leaving,
  }
  // Branches are changed as soon as somebody has begun to, or what they govern would be what is drawn meanwhile.
  const { edits, edit } = useEdits<typeof stored>(step.id, texts)
  const { name, agentId, instruction, branches, governed } = { ...stored, ...edits }

  // Stores the whole list, with governed as this render has it: the connections that leave now at
  // the first change, and that same list at later ones.
  const rewrite = (branches: readonly Branch[]) => edit({ branches: [...branches], governed })
  // Finds the branch by identity, so it must be an object from the branches of this render.
  const change = (branch: Branch, changed: Partial<Branch>) =>
    rewrite(branches.map(each => (each === branch ? { ...branch, ...changed } : each)))

  function connect() {
    // Untouched branches that came from labelled connections need no drawing, and SaveRow then
    // keeps the result of saving the texts. An untouched Yes and No do go on to tools.connect.
    if (!edits.branches && answers.length > 0) return
    const basis = { fromStepId: step.id, inOrder: !edits.branches }
    // A branch labelled ' Yes ' is passed on as 'Yes', and one with only spaces is dropped. With
    // the mode 'none' both of its ends are null.
    const wanted = branches.flatMap(({ key: id, label, target }) =>
      label.trim() ? { id, ...basis, branchLabel: label.trim(), ...endsOf(target) } : [],
    )
    return tools.connect(governed, wanted)
  }

  return (
    <>
      <h3 className="title">Decision Node Config</h3>
      <Label>Step Name</Label>
      <Inp
        regId="workflows.e-g-triage-router-urgency-check"
        label="Step name"
        placeholder="e.g. Triage Router, Urgency Check"
        value={name}
        onChange={name => edit({ name })}
      />
      <Label>Agent</Label>
      <AgentSelect
        regId="workflows.sel-4"
        agents={agents}
        value={agentId}
        onChange={agentId => edit({ agentId })}
      />
      <Label>Instruction</Label>
      <Inp
        multiline
        regId="workflows.what-should-this-agent-decide"
        label="Instruction"
        placeholder="What should this agent decide?"
        value={instruction}
        onChange={instruction => edit({ instruction })}
      />
      <div className={styles.heading}>
        <span className="caption">Branches</span>
        <RegButton
          regId="workflows.add-branch"
          surface="workflows"
          label="Add a branch"
          className="icon-button"
          onClick={() =>
            rewrite([...branches, { key: crypto.randomUUID(), label: '', target: targetOf(undefined) }])
          }
        >
          <Icon name="plus" size={16} />
        </RegButton>
      </div>
      <ul className={styles.branches}>
        {branches.map(branch => (
          <li key={branch.key} className={styles.branch}>
            <div className={styles.label}>
              <Inp
                regId="workflows.branch-label-e-g-yes"
                placeholder="Branch label (e.g. Yes)"
                value={branch.label}
                onChange={label => change(branch, { label })}
              />
              <RegButton
                regId="workflows.remove-branch"
                surface="workflows"
                label={`Remove the branch ${branch.label}`}
                className="icon-button"
                onClick={() => rewrite(branches.filter(each => each !== branch))}
              >
                <Icon name="cross" size={16} />
              </RegButton>
            </div>
            <TargetSelect
              {...props}
              target={branch.target}
              regIds={['workflows.upd-branch', 'workflows.upd-branch', 'workflows.upd-branch-2']}
              workflowText="WF"
              nothing={['Select step…', 'Select workflow…']}
              onChange={target => change(branch, { target })}
            />
          </li>
        ))}
      </ul>
      <SaveRow
        {...props}
        regIds={['workflows.btn-5', 'workflows.delete-2']}
        patch={{ name, agentId, instructionTemplate: instruction }}
        onSaved={connect}
      />
    </>
  )
}
