import { type ReactNode, useState } from 'react'
import { createPortal } from 'react-dom'
import type { TaskStatus } from '../../../../../contract/index.ts'
import { titleOf } from '../../../../../contract/naming.ts'
import { DEFAULT_WS_ID } from '../../../../../contract/workspace.ts'
import { useAction } from '../../../../shared/index.ts'
import { quoted } from '../../../lib/wording.ts'
import { Confirmation } from '../../layers/Confirmation.tsx'

interface Removal {
  readonly kind: 'agent' | 'connection' | 'provider'
  readonly id: string
  readonly name: string
  /** The id of the button that asks for the removal. */
  readonly regId: string
  /** The text of that button. */
  readonly action: string
  /** Says what is deleted as well, and what stays. */
  readonly fate: ReactNode
  remove(): Promise<unknown>
}

/** The titles of everything that can't go on without it. */
interface Needing {
  readonly atWork: readonly string[]
  readonly workflows: readonly string[]
  readonly steps: readonly string[]
}

/** Asks the user before something is removed for good, and names what depends on it. */
export function useRemoval({ kind, id, name, regId, action, fate, remove }: Removal) {
  const [needing, setNeeding] = useState<Needing | null>(null)
  const { run, error } = useAction(async () => setNeeding(await whatNeeds(id)))
  const question =
    needing &&
    // Drawn outside of the drawer, since that moves everything inside it, even what is fixed to the window.
    createPortal(
      <Confirmation
        open
        regId={regId}
        title={`${action} ${name}?`}
        action={action}
        onConfirm={remove}
        onClose={() => setNeeding(null)}
      >
        {fate}
        <Halted kind={kind} name={name} {...needing} />
      </Confirmation>,
      document.body,
    )
  return { run, error, question }
}

async function whatNeeds(id: string): Promise<Needing> {
  const [needing, running, waiting] = await Promise.all([
    window.tavik.workflows.listNeeding(id),
    workOf(id),
    tasksOf(id, 'paused_approval'),
  ])
  return { workflows: needing, atWork: running.map(({ title }) => title), steps: waiting.map(titleOf) }
}

const tasksOf = (agentId: string, status: TaskStatus) =>
  window.tavik.tasks.list(DEFAULT_WS_ID, { agentId, status, brief: true })

/** What an agent is at work on. All of it can be cancelled by its id, lessons and examinations, too. */
export async function workOf(agentId: string): Promise<{ id: string; title: string }[]> {
  const [tasks, lessons] = await Promise.all([tasksOf(agentId, 'running'), window.tavik.education.listWork()])
  const own = lessons.filter(lesson => lesson.agentId === agentId && !lesson.error)
  return [
    ...tasks.map(task => ({ id: task.id, title: titleOf(task) })),
    ...own.map(({ id, domain }) => ({ id, title: domain })),
  ]
}

function Halted({ kind, name, workflows, atWork, steps }: Pick<Removal, 'kind' | 'name'> & Needing) {
  const areMany = workflows.length > 1
  return (
    <>
      {atWork.length > 0 && (
        <>
          <br />
          {name} is at work on {quoted(atWork)}: that is cancelled.
        </>
      )}
      {steps.length > 0 && (
        <>
          <br />
          What waits for your approval can’t go on without {name}: {quoted(steps)}.
        </>
      )}
      {workflows.length > 0 && (
        <>
          <br />
          {areMany ? 'These workflows need' : 'This workflow needs'} {name}: {quoted(workflows)}.{' '}
          <strong>
            {areMany ? 'They start' : 'It starts'} nothing until you have chosen another {kind} there.
          </strong>
        </>
      )}
    </>
  )
}
