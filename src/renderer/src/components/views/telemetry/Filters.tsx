/*
 * Draws one button for each filter and marks the chosen one as pressed. It keeps no state: the
 * choice comes in as a prop, and a press is only reported to the parent.
 */
import { RegButton } from '../../../../shared/index.ts'
import { grouped } from '../../../lib/wording.ts'
import rows from '../rows.module.css'
import { FILTERS, type Filter } from './taskState.ts'

interface FiltersProps {
  /** The number of tasks for each filter. Absent as long as not all tasks are known. */
  counts: Readonly<Record<Filter, number>> | undefined
  chosen: Filter
  onChoose(filter: Filter): void
}

export const NAMES: Readonly<Record<Filter, string>> = {
  all: 'All',
  running: 'Running',
  done: 'Done',
  error: 'Failed',
  deleted: 'Deleted',
}

export function Filters({ counts, chosen, onChoose }: FiltersProps) {
  const name = (filter: Filter) => {
    // Deleted tasks are named without a number even when the counts are known. The other names
    // stand alone until the counts arrive, then read like “Done 12”.
    if (!counts || filter === 'deleted') return NAMES[filter]
    return `${NAMES[filter]} ${grouped(counts[filter])}`
  }
  return (
    <div className={rows.filters}>
      {FILTERS.map(filter => (
        <RegButton
          key={filter}
          regId={`app.play-click.${filter}`}
          surface="telemetry"
          className={`cut ${rows.filter} ${filter === 'deleted' ? rows.last : ''}`}
          aria-pressed={filter === chosen}
          onClick={() => onChoose(filter)}
        >
          {name(filter)}
        </RegButton>
      ))}
    </div>
  )
}
