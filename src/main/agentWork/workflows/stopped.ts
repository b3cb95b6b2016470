import type { Workflow } from '../../../contract/index.ts'
import { workflowTitle } from '../../../contract/naming.ts'
import { addEvent } from '../../frame/events/index.ts'
import { DEFAULT_WS_ID, getAppPref, setAppPref } from '../../frame/storage/index.ts'
import { getPlatformCredential } from '../../services/connections/index.ts'
import { hasMailWaiting } from './events/mail.ts'
import { findLackOrCircle } from './runs/lacks.ts'
import { whyBlind } from './store/triggers.ts'
import { listWorkflows } from './store/workflows.ts'

/**
 * Why a workflow that is switched on can't start now, and what its user can do: null while all is well. What a service says
 * of it are a stranger's words, and only there if they are asked for.
 */
export function whyStopped(workflow: Workflow, quotesService = false): string | null {
  if (workflow.status !== 'active') return null
  // A lesson begins only once, unless its user has given it a trigger.
  if (workflow.study && workflow.triggerType === 'manual') return null
  const isWatching = workflow.triggerType === 'external_event'
  const reason =
    findLackOrCircle(workflow.id) ??
    (isWatching ? whyNotWatching(workflow, quotesService) : null) ??
    (workflow.triggerType === 'scheduled' && !workflow.nextRunAt ? NO_TIME : null)
  return reason && isWatching && hasMailWaiting(workflow) ? `${reason} ${TAKEN_UP}` : reason
}

const NO_TIME = 'It has no time to start at. Choose one in its trigger.'

const TAKEN_UP = 'After that, it takes up the mail that has waited, going back 14 days at most.'

function whyNotWatching({ id, connectorAccountId }: Workflow, quotesService: boolean): string | null {
  const account = getPlatformCredential(connectorAccountId ?? '')
  if (!account) return 'There is no connection for it to watch any more. Choose one in its trigger.'
  if (account.isValid === false) {
    return `“${account.alias}” no longer lets DuvevOV in. Sign in again under Settings → Connections.`
  }
  const why = whyBlind(id)
  if (!why) return null
  // Without the name of our own function in front.
  const reason = quotesService ? `: ${why.replace(/^[\w. ]+ failed: /, '').replace(/\.?$/, '.')}` : '.'
  return `It can’t see any more what is new${reason} See to that there, or choose another trigger.`
}

/** The workflows that can't start, each with the reason. */
export const listStoppedWorkflows = (): Record<string, string> =>
  Object.fromEntries(
    listWorkflows().flatMap(workflow => {
      const reason = whyStopped(workflow, true)
      return reason ? [[workflow.id, reason]] : []
    }),
  )

/** Preference with the ids of workflows that the event log has already reported as stopped. */
const PREF = 'stopped_workflows'

/** Reports stopped workflows in the event log, each only once. */
export function reportStoppedWorkflows(): void {
  const told: readonly string[] = JSON.parse(getAppPref(PREF) ?? '[]')
  const stopped = listStoppedWorkflows()
  const ids = Object.keys(stopped)
  for (const workflow of listWorkflows()) {
    const { id } = workflow
    if (!stopped[id] || told.includes(id)) continue
    const payload = { workflow: workflowTitle(workflow), error: stopped[id] }
    addEvent({ workspaceId: DEFAULT_WS_ID, type: 'workflowStopped', payload })
  }
  if (ids.join() !== told.join()) setAppPref(PREF, JSON.stringify(ids))
}
