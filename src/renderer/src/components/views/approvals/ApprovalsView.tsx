import { useState } from 'react'
import type { ApprovalItem } from '../../../../../contract/index.ts'
import { ErrorLine, Icon, RegButton, useRequest } from '../../../../shared/index.ts'
import { useApprovalChanges } from '../../work/approvals.ts'
import { Older, PIECE } from '../Older.tsx'
import rows from '../rows.module.css'
import { ViewHead } from '../ViewHead.tsx'
import { ApprovalEntry } from './ApprovalEntry.tsx'
import styles from './Approvals.module.css'

const isAmong = (entries: readonly ApprovalItem[], { id }: ApprovalItem) =>
  entries.some(entry => entry.id === id)

/** Everything that waits for the user's decision, the oldest first. What has been decided can be shown, too. */
export function ApprovalsView() {
  const [showsResolved, setShowsResolved] = useState(false)
  const list = useRequest(() => window.tavik.approvals.list(true))
  const all = useRequest(() => (showsResolved ? window.tavik.approvals.list() : []), [showsResolved])
  const readAgain = () => Promise.all([list.again(), all.again()])
  useApprovalChanges(readAgain)
  const [limit, setLimit] = useState(PIECE)
  /**
   * The place of each entry, by the id of its record. Entries keep their place, so a new one always stands at the end,
   * even if it is older.
   */
  const [places, setPlaces] = useState<ReadonlyMap<string, number>>(new Map())
  /** Entries that the user has used. They stay where they are, even when they are decided. */
  const [used, setUsed] = useState<readonly ApprovalItem[]>([])
  const without = (entries: readonly ApprovalItem[], { id }: ApprovalItem) =>
    entries.filter(entry => entry.id !== id)
  /** As it is shown now: it may have been corrected since it was last used. */
  const use = (entry: ApprovalItem) => setUsed(last => [...without(last, entry), entry])
  const leave = (entry: ApprovalItem) => setUsed(last => without(last, entry))

  const waiting = list.value ?? []
  // After a step was approved, it can ask a question of its own. That stands in the place of the old entry.
  const settled = used
    .filter(entry => !waiting.some(each => each.entity_id === entry.entity_id))
    .map(entry => ({ ...entry, pending: false }))
  const placeOf = ({ entity_id: id }: ApprovalItem) => places.get(id) ?? places.size
  const open = [...waiting, ...settled].toSorted(
    (a, b) => placeOf(a) - placeOf(b) || a.created_at.localeCompare(b.created_at),
  )
  const ids = open.map(({ entity_id: id }) => id)
  if (ids.some(id => !places.has(id))) {
    setPlaces(new Map([...new Set([...places.keys(), ...ids])].map((id, at) => [id, at])))
  }
  const resolved = (all.value ?? []).filter(entry => !entry.pending && !isAmong(open, entry))
  const shown = [...open, ...resolved]

  return (
    <>
      <ViewHead title="Approvals">
        <RegButton
          regId="approvals.refresh"
          surface="approvals"
          label="Refresh"
          title="Refresh"
          className="icon-button"
          onClick={() => {
            setUsed([])
            return readAgain()
          }}
        >
          <Icon name="restart" size={16} />
        </RegButton>
        <RegButton
          regId="approvals.toggle-show-resolved"
          surface="approvals"
          className="button small"
          onClick={() => setShowsResolved(!showsResolved)}
        >
          {showsResolved ? 'Hide resolved' : 'Show resolved'}
        </RegButton>
      </ViewHead>
      <ErrorLine className={rows.error}>{list.error ?? all.error}</ErrorLine>
      {list.value && all.value && shown.length === 0 && (
        <p className={`empty ${rows.empty}`}>
          Nothing waits for you: steps of workflows and skills that need your decision come here.
        </p>
      )}
      {shown.length > 0 && (
        <ul className={`plain ${rows.list} ${styles.list}`} aria-label="Approvals">
          {shown.slice(0, limit).map(entry => (
            <ApprovalEntry
              key={entry.id}
              entry={entry}
              isResolved={!isAmong(open, entry)}
              onUse={() => use(entry)}
              onDismissed={() => leave(entry)}
            />
          ))}
          {shown.length > limit && (
            <Older
              key={limit}
              regId="approvals.older"
              surface="approvals"
              onMore={() => setLimit(limit + PIECE)}
            >
              More approvals
            </Older>
          )}
        </ul>
      )}
      {showsResolved && (
        <p className={`empty ${rows.empty}`}>
          Steps of workflows aren’t listed once they are decided: the history of their workflow has them.
        </p>
      )}
    </>
  )
}
