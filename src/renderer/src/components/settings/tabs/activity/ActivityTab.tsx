import { useState } from 'react'
import type { SessionLogEntry } from '../../../../../../contract/index.ts'
import { ANYBODY, STRANGERS } from '../../../../../../contract/workOf.ts'
import { ErrorLine, useRequest } from '../../../../../shared/index.ts'
import { grouped } from '../../../../lib/wording.ts'
import { Captioned } from '../../../controls/Captioned.tsx'
import { RegSelect } from '../../../controls/RegSelect.tsx'
import { useRecords } from '../../../records/useRecords.ts'
import styles from './Activity.module.css'
import { type LogRow, rowsOf } from './rows.ts'

const MOST_ROWS = 500

/** As many days are shown at first. After years of use, reading all of them takes long. */
const FIRST_DAYS = 30

/** Shows the application's log, day by day. */
export function ActivityTab() {
  const logs = useRequest(() => window.tavik.workspaceFs.listLogs())
  return (
    <>
      <header className={styles.head}>
        <h3 className="title">Activity Log</h3>
        <span className="badge">READ ONLY</span>
      </header>
      <p className="second">
        Session events written to the workspace logs. Filter by date range and event type.
      </p>
      {logs.value && logs.value.length > 0 && <Log files={logs.value} />}
      <ErrorLine className={styles.none}>{logs.error}</ErrorLine>
      {logs.value?.length === 0 && <p className={`empty ${styles.none}`}>No session logs yet.</p>}
    </>
  )
}

/** The events of all files. A file that can't be read is left out. */
const readRows = async (files: readonly SessionLogEntry[]): Promise<LogRow[]> => {
  const texts = files.map(async ({ date, filePath }) => {
    const text = await window.tavik.workspaceFs.readLog(filePath).catch(() => '')
    return rowsOf(date, text)
  })
  return (await Promise.all(texts)).flat()
}

/** The log of a span of days. The files are given with the newest first. */
function Log({ files }: { files: readonly SessionLogEntry[] }) {
  const dates = files.map(({ date }) => date)
  const [from, setFrom] = useState(dates.slice(0, FIRST_DAYS).at(-1) ?? '')
  const [to, setTo] = useState(dates[0] ?? '')
  const [type, setType] = useState('all')
  const [first = '', last = ''] = [from, to].sort()
  const rows = useRequest(
    () => readRows(files.filter(({ date }) => date >= first && date <= last)),
    [first, last],
  )
  const { agents } = useRecords()
  /** Whose words a log line has. Lines have the agent's name, which can contain blanks, and errors those of services. */
  const workIn = (detail: string) => {
    const agent = agents.value?.find(({ name }) => `${detail} `.startsWith(`agent=${name} `))?.id ?? ANYBODY
    return detail.includes('error=') ? `${agent} ${STRANGERS}` : agent
  }
  const types = [...new Set(rows.value?.map(({ event }) => event))].sort()
  const shown = rows.value?.filter(({ event }) => type === 'all' || event === type) ?? []
  return (
    <>
      <div className={styles.filters}>
        <Choice caption="FROM" regId="settings.log-from" value={from} options={dates} onChange={setFrom} />
        <Choice caption="TO" regId="settings.log-to" value={to} options={dates} onChange={setTo} />
        <Choice
          caption="TYPE"
          regId="settings.log-type"
          value={type}
          options={['all', ...types]}
          onChange={setType}
        />
        <span className="value">{grouped(shown.length)} ENTRIES</span>
      </div>
      {rows.underWay && <p className="empty">Loading…</p>}
      {!rows.underWay && shown.length === 0 && <p className="empty">No entries in this range.</p>}
      <ol className={`plain ${styles.rows}`}>
        {shown.slice(0, MOST_ROWS).map(({ id, date, time, event, detail }) => (
          <li key={id}>
            <span className="value">
              {date.slice(5)} {time}
            </span>
            <strong>{event}</strong>
            <span className="second" data-tvk-work-of={workIn(detail)}>
              {detail}
            </span>
          </li>
        ))}
      </ol>
      {shown.length > MOST_ROWS && (
        <p className="empty">
          Showing first {MOST_ROWS} of {grouped(shown.length)}.
        </p>
      )}
    </>
  )
}

interface ChoiceProps {
  caption: string
  regId: string
  value: string
  options: readonly string[]
  onChange(value: string): void
}

function Choice({ caption, regId, value, options, onChange }: ChoiceProps) {
  return (
    <Captioned caption={caption}>
      <RegSelect
        regId={regId}
        surface="settings"
        label={caption}
        className="field small"
        value={value}
        onChange={event => onChange(event.target.value)}
      >
        {options.map(option => (
          <option key={option}>{option}</option>
        ))}
        {/* The chosen type stays in the list, even if the span has no event of it. */}
        {!options.includes(value) && <option>{value}</option>}
      </RegSelect>
    </Captioned>
  )
}
