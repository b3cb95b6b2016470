import { useState } from 'react'
import type { ApprovalItem } from '../../../../../contract/index.ts'
import { Icon } from '../../../../shared/icons.tsx'
import { RegButton, useRequest } from '../../../../shared/index.ts'
import { ErrorLine } from '../../controls/ErrorLine.tsx'
import { useApprovalChanges } from '../../work/approvals.ts'
import { Older, PIECE } from '../Older.tsx'
import rows from '../rows.module.css'
import { ViewHead } from '../ViewHead.tsx'
import { ApprovalEntry } from './ApprovalEntry.tsx'
import styles from './Approvals.module.css'

/** Everything that waits for the user's decision, the newest first, and on demand what once did. */
export function ApprovalsView() {
  const list = useRequest(() => window.tavik.approvals.list())
  useApprovalChanges(list.again)
  const [showsResolved, setShowsResolved] = useState(false)
  const [limit, setLimit] = useState(PIECE)
  /** What the user is at stays where it is, even once it is settled. */
  const [used, setUsed] = useState<readonly ApprovalItem[]>([])
  const use = (entry: ApprovalItem) =>
    setUsed(last => (last.some(({ id }) => id === entry.id) ? last : [...last, entry]))
  const leave = (entry: ApprovalItem) => setUsed(last => last.filter(({ id }) => id !== entry.id))

  const listed = list.value ?? []
  const isUsed = ({ id }: ApprovalItem) => used.some(entry => entry.id === id)
  const gone = used.filter(({ id }) => !listed.some(entry => entry.id === id))
  const open = [
    ...listed.filter(entry => entry.pending || isUsed(entry)),
    ...gone.map(entry => ({ ...entry, pending: false })),
  ].toSorted((a, b) => b.created_at.localeCompare(a.created_at))
  const resolved = showsResolved ? listed.filter(entry => !entry.pending && !isUsed(entry)) : []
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
            return list.again()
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
      <ErrorLine className={rows.error}>{list.error}</ErrorLine>
      {list.value && shown.length === 0 && (
        <p className={`empty ${rows.empty}`}>
          {showsResolved
            ? 'Nothing has waited for you yet.'
            : 'Nothing waits for you: steps of workflows and skills that need your decision come here.'}
        </p>
      )}
      {shown.length > 0 && (
        <ul className={`${rows.list} ${styles.list}`} aria-label="Approvals">
          {shown.slice(0, limit).map(entry => (
            <ApprovalEntry
              key={entry.id}
              entry={entry}
              isResolved={!entry.pending && !isUsed(entry)}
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
              Older approvals
            </Older>
          )}
        </ul>
      )}
    </>
  )
}
