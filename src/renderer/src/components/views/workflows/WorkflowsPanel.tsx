/*
 * Holds the list of workflows and decides which one is open, and whether the form for a new one or
 * the wizard is shown. Changes from the form, the wizard and the detail view are put straight into
 * the loaded list, without reading it again. The open workflow is looked up in that list by id at
 * each render, so the list is the one place where its data lives. Requests from elsewhere to open
 * a workflow, or to find its control, can cause the list to be read again.
 */
import { useCallback, useEffect, useState } from 'react'
import type { Workflow } from '../../../../../contract/index.ts'
import { ErrorLine } from '../../../../shared/ErrorLine.tsx'
import { Icon } from '../../../../shared/icons.tsx'
import {
  isOpenAfterPress,
  onControlWanted,
  RegButton,
  useLatest,
  useRequest,
} from '../../../../shared/index.ts'
import { useBegun } from '../../../lib/useBegun.ts'
import { WorkflowDetail } from './detail/WorkflowDetail.tsx'
import { NewWorkflow } from './NewWorkflow.tsx'
import { wantedWorkflow } from './runs/notices.ts'
import { useStoppedWorkflows } from './Stopped.tsx'
import { begunSteps } from './steps/edits.ts'
import { WorkflowList } from './WorkflowList.tsx'
import styles from './WorkflowsPanel.module.css'
import type { Opening } from './wizard/useGeneration.ts'
import { Wizard } from './wizard/Wizard.tsx'

/**
 * One shared array, so that the list keeps its identity between renders while nothing is loaded.
 */
const NONE: readonly Workflow[] = []

/** The list of workflows, and the open one beside it. */
export function WorkflowsPanel() {
  const { value, error, underWay, again, replace } = useRequest(() => window.tavik.workflows.list())
  useStoppedWorkflows()
  useBegun(begunSteps)
  // Further down, `value` itself tells the two empty cases apart: an empty array is truthy and
  // gives "No workflows yet.", while a missing one gives "Loading…".
  const workflows = value ?? NONE
  const [openId, setOpenId] = useState<string>()
  const [creating, setCreating] = useState(false)
  // Null keeps the wizard closed, an empty object opens it for a new workflow, and `enhanced`
  // opens it for the one that is shown.
  const [opening, setOpening] = useState<Opening | null>(null)
  // Changed when the wizard has written a workflow again, so that it is loaded again.
  const [saved, setSaved] = useState({ id: '', times: 0 })
  // Undefined if nothing is chosen, but also if the chosen id isn't in the list, as after a
  // deletion or before loading. The placeholder is shown then, so `openId` needs no clearing.
  const open = workflows.find(({ id }) => id === openId)
  const show = useCallback((id: string) => {
    setOpenId(id)
    // Its steps are arranged once. After that, they stay where the user has put them.
    setSaved(last => (last.id === id ? last : { ...last, id: '' }))
  }, [])

  // Callbacks may run after a wait, when the list of their own render is out of date. They start
  // from this one, so that they don't undo changes made meanwhile.
  const latest = useLatest(workflows)
  const others = (id: string) => latest.current.filter(each => each.id !== id)
  const put = (workflow: Workflow) => {
    // The workflow goes to the front and its former entry is dropped, so no id occurs twice:
    // putting b into a, b, c gives b, a, c.
    replace([workflow, ...others(workflow.id)])
    show(workflow.id)
  }

  const wanted = wantedWorkflow.useValue()
  useEffect(() => {
    if (wanted === null) return
    // Taken back at once, so that the same workflow can be asked for again later. The effect then
    // runs once more and ends at the null check.
    wantedWorkflow.set(null)
    show(wanted)
    // The wanted workflow may not be in the list yet. Its id is already set, so it opens as soon
    // as the list contains it.
    void again()
  }, [wanted, again, show])

  // Reads the list again if the chief looks for a workflow that isn't in it. It may have been created elsewhere.
  const look = useLatest((id: string) => {
    if (id.startsWith('workflows.selected.') && !underWay) void again()
  })
  // The callback goes through `current` at each call, so it sees the present `underWay` without a
  // new subscription.
  useEffect(() => onControlWanted(id => look.current(id)), [look])

  return (
    <div className={styles.panel}>
      <section className={styles.list} aria-label="Workflows">
        <header className="head-row">
          <h2 className="caption">Workflows</h2>
          <div className={`push ${styles.buttons}`}>
            <RegButton
              regId="workflows.generate-a-workflow-from-descripti"
              surface="workflows"
              label="Generate a workflow from description"
              title="Generate a workflow from description"
              className="icon-button"
              onClick={() => setOpening({})}
            >
              <Icon name="wand" size={16} />
            </RegButton>
            <RegButton
              regId="workflows.toggle-creating"
              surface="workflows"
              label="New workflow"
              title="New workflow"
              className="icon-button"
              aria-expanded={creating}
              onClick={event => setCreating(isOpenAfterPress(creating, event))}
            >
              <Icon name="plus" size={16} />
            </RegButton>
          </div>
        </header>
        {creating && (
          <NewWorkflow
            onCreated={workflow => {
              put(workflow)
              setCreating(false)
            }}
            onClose={() => setCreating(false)}
          />
        )}
        <ErrorLine className={styles.line}>{error}</ErrorLine>
        {workflows.length === 0 && !error && (
          <p className={`empty ${styles.line}`}>{value ? 'No workflows yet.' : 'Loading…'}</p>
        )}
        <WorkflowList workflows={workflows} openId={openId} onOpen={show} />
      </section>
      {open ? (
        <WorkflowDetail
          key={`${open.id} ${open.id === saved.id && saved.times}`}
          workflow={open}
          allWorkflows={workflows}
          isNew={open.id === saved.id}
          onUpdated={workflow =>
            replace(latest.current.map(each => (each.id === workflow.id ? workflow : each)))
          }
          onDeleted={() => replace(others(open.id))}
          onEnhance={seed => setOpening({ enhanced: { workflow: open, seed } })}
        />
      ) : (
        <p className={`empty view-body ${styles.detail}`}>Select a workflow or create one.</p>
      )}
      <Wizard
        opening={opening}
        onSaved={workflow => {
          put(workflow)
          // The count is part of the detail view's key, so a second save of w1 turns "w1 1" into
          // "w1 2" and mounts the view afresh. It must only rise: `show` therefore clears the id
          // but keeps the count.
          setSaved({ id: workflow.id, times: saved.times + 1 })
          setOpening(null)
        }}
        onClose={() => setOpening(null)}
      />
    </div>
  )
}
