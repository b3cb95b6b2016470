/*
 * Draws the row of marks for a task: its state with a coloured dot, the kind of work, the service
 * and the flag. Labels and colours are looked up by status, and both lookups have a fallback, so
 * an unknown status can still be shown. The two small readers at the top are exported, so that
 * other parts of the sheet judge a task by the same rules.
 */
import type { Task } from '../../../../../contract/index.ts'
import { markOfWork } from '../../../../../contract/naming.ts'
import type { Palette } from '../../../palette.ts'
import type { TaskDetailProps } from './props.ts'
import styles from './TaskDetailPanel.module.css'

/** The connected service in which the task was done, if any. */
export const serviceOf = ({ meta }: Task): string | undefined =>
  /^(?:platform|mcp):(.+)/.exec(meta.providerUsed ?? '')?.[1]

/** Why the result of a finished task ends in the middle, if it does. */
export const cutOffOf = ({ status, meta }: Task) => (status === 'done' ? meta.cutOff : undefined)

/** Shows the task's state, the service that was used, and what the user has found wrong. */
export function Marks({ task, C }: Pick<TaskDetailProps, 'C'> & { readonly task: Task }) {
  const { status, flagged, flagReason } = task
  // With `mcp:my_files` as the provider this is `my_files`, and the badge reads MY FILES. Without
  // one of the two prefixes, or with nothing after the colon, it is undefined and there is no
  // badge.
  const service = serviceOf(task)
  const mark = markOfWork(task)
  return (
    <>
      <span className={styles.status} style={{ color: statusColor(status, C) }}>
        <span className={status === 'running' ? `${styles.dot} ${styles.glowing} pulse` : styles.dot} />
        {statusLabel(status)}
      </span>
      {mark && <span className={`badge ${cutOffOf(task) ? styles.incomplete : ''}`}>{mark}</span>}
      {service && (
        <span className="badge" style={{ color: C.blue }}>
          {service.toUpperCase().replaceAll('_', ' ')}
        </span>
      )}
      {flagged && (
        <span className="badge" style={{ color: '#FF3D00' }}>
          ⚑ FLAGGED
        </span>
      )}
      {flagged && flagReason && (
        <span className={`second ${styles.reason}`} dir="auto">
          {flagReason}
        </span>
      )}
    </>
  )
}

const QUIET = '#455A64'

const LABELS: ReadonlyMap<string, string> = new Map([
  ['running', 'LIVE'],
  ['done', 'DONE'],
  ['error', 'ERROR'],
  ['cancelled', 'VOID'],
  ['pending', 'QUEUED'],
  ['draft', 'DRAFT'],
  ['paused_approval', 'WAITING'],
  ['paused_decision', 'WAITING'],
  ['waiting_join', 'QUEUED'],
])

/**
 * A status that isn't listed is shown by its own name in capitals.
 */
const statusLabel = (status: string): string => LABELS.get(status) ?? status.toUpperCase()

function statusColor(
  status: string,
  { blue, green, amber }: Pick<Palette, 'blue' | 'green' | 'amber'>,
): string {
  // Built on each call, as three of the colours come from the palette that is passed in.
  // Cancelled, pending and joining tasks have no entry and get the quiet colour, as does an
  // unknown status.
  const colours = new Map([
    ['running', blue],
    ['done', green],
    ['error', '#FF3D00'],
    ['draft', '#a855f7'],
    ['paused_approval', amber],
    ['paused_decision', amber],
  ])
  return colours.get(status) ?? QUIET
}
