export interface LogRow {
  readonly id: string
  readonly date: string
  readonly time: string
  readonly event: string
  readonly detail: string
}

const LINE = /^\[([^\]]*)\]\s+(.+?)(?:\s+\|\s+(.*))?$/

/** The events in a day's log, the newest first. Lines of another form are left out. */
export function rowsOf(date: string, log: string): LogRow[] {
  const rows = log.split(/\r?\n/).flatMap((line, index) => {
    const [, time = '', event = '', detail = ''] = LINE.exec(line) ?? []
    return event.trim()
      ? { id: `${date} ${index}`, date, time, event: event.trim(), detail: detail.trim() }
      : []
  })
  return rows.reverse()
}
