import type { Task } from '../../../../../contract/index.ts'
import { RegButton } from '../../../../shared/index.ts'
import { grouped } from '../../../lib/wording.ts'
import rows from '../rows.module.css'
import { FILTERS, type Filter, isIn } from './taskState.ts'

interface FiltersProps {
  /** Absent while not all of them are known: then there is no number to tell. */
  tasks: readonly Task[] | undefined
  chosen: Filter
  onChoose(filter: Filter): void
}

const NAMES: Readonly<Record<Filter, string>> = {
  all: 'All',
  running: 'Running',
  done: 'Done',
  error: 'Failed',
  deleted: 'Deleted',
}

export function Filters({ tasks, chosen, onChoose }: FiltersProps) {
  const name = (filter: Filter) => {
    if (!tasks || filter === 'deleted') return NAMES[filter]
    return `${NAMES[filter]} ${grouped(tasks.filter(task => isIn(filter, task)).length)}`
  }
  return (
    <div className={rows.filters}>
      {FILTERS.map(filter => (
        <RegButton
          key={filter}
          regId={`app.play-click.${filter}`}
          surface="telemetry"
          className={`${rows.filter} ${filter === 'deleted' ? rows.last : ''}`}
          aria-pressed={filter === chosen}
          onClick={() => onChoose(filter)}
        >
          {name(filter)}
        </RegButton>
      ))}
    </div>
  )
}
