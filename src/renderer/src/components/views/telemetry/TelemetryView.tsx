/*
 * Puts the telemetry page together and holds what its parts share: the filter, the search query
 * and the open question. Filter and query decide which tasks `useTasks` gives to the list, and
 * whatever changes a task has it read again by its id. Deleting only opens a question, which
 * `Question` then settles, whereas restoring is carried out here at once. The list's key is made
 * of filter, visit and found query, so a change of one of them mounts a new list.
 */
import { useCallback, useMemo, useState } from 'react'
import type { Task } from '../../../../../contract/index.ts'
import { ErrorLine, getControl, RegButton, RegField, useAction } from '../../../../shared/index.ts'
import { waitForControl } from '../../../lib/player/step.ts'
import { listName } from '../../../lib/wording.ts'
import { passFocus } from '../../controls/passFocus.ts'
import { useRecords } from '../../records/useRecords.ts'
import { DispatchBar } from './dispatch/DispatchBar.tsx'
import { Filters, NAMES } from './Filters.tsx'
import { Question, type TaskQuestion } from './Question.tsx'
import { TaskList } from './TaskList.tsx'
import styles from './TelemetryView.module.css'
import { type Filter, isIn, restoredStatus } from './taskState.ts'
import { useFound } from './useFound.ts'
import { useLiveLines } from './useLiveLines.ts'
import { useCounts, useTasks } from './useTasks.ts'

/** Up to this length, the list has no search field. */
const SEEN_AT_ONCE = 12

/**
 * Used only if the whole list is known to be empty and nothing is searched for; a search without a
 * match names its query instead. The type demands a sentence for each filter.
 */
const EMPTY: Readonly<Record<Filter, string>> = {
  all: 'Write above what is to be done, and the agent’s work on it appears here.',
  running: 'Nothing is running; a request above starts an agent.',
  done: 'Nothing is done yet; what an agent finishes appears here.',
  error: 'Nothing has failed; a task that does appears here with its reason.',
  deleted: 'Nothing is deleted; a task that you delete waits here to be restored.',
}

/** Shows what the agents are doing and have done, with the bar in which they are given more. */
export function TelemetryView() {
  const lines = useLiveLines()
  const [filter, setFilter] = useState<Filter>('all')
  // Changed when the list should begin at its top again, since it is its key.
  const [visit, setVisit] = useState(0)
  // Null while nothing is asked. One state serves all three questions, so there is never more than
  // one open.
  const [question, setQuestion] = useState<TaskQuestion | null>(null)
  const [query, setQuery] = useState('')
  const counts = useCounts()
  const { found, error: searchError } = useFound(query, counts?.all ?? 0)
  // `shown` can be undefined, which is not the same as empty: neither the list nor a sentence
  // about its emptiness appears then.
  const { tasks: shown, whole, more, error, foundCounts, refresh: read, bring } = useTasks(filter, found)

  const { value: allProjects } = useRecords().projects
  // Until the projects are there, this is an empty map, and looking up a name in it gives
  // undefined.
  const projects = useMemo(() => new Map(allProjects?.map(({ id, name }) => [id, name])), [allProjects])

  /** Moves the focus to the row below those that are removed, or to the one above. */
  const passOn = (ids: readonly string[], from?: Element | null) => {
    const stays = ({ id }: Task) => !ids.includes(id)
    const at = shown?.findIndex(task => !stays(task)) ?? 0
    // With rows a, b, c, d and b and c removed, `at` is 1 and the first that stays from there is
    // d. With c and d removed, none stays from 2 on, so it is b, the last one before them.
    const heir = shown?.slice(at).find(stays) ?? shown?.slice(0, at).at(-1)
    // The id has to be the one that `TaskRow` gives its button. If no row is left, the focus goes
    // to a control that belongs to the filter instead.
    passFocus(heir ? `app.detail-task.${heir.id}` : `app.play-click.${filter}`, from)
  }
  const restoring = useAction(async (task: Task) => {
    const originalStatus = restoredStatus(task)
    const answer = await window.tavik.tasks.restore({ taskId: task.id, originalStatus })
    // This comes before the reading, which can take the row and its button out of the list. The
    // button is handed over as the place that the focus comes from.
    if (answer.ok) passOn([task.id], getControl(`app.restore.${task.id}`)?.getEl() ?? null)
    // Done after a failure too, so that the row shows how the task now stands.
    await read([task.id])
    return answer
  })
  // Both functions stay the same between renders, so that they don't count as changed props for
  // the memoized rows.
  const askToDelete = useCallback((task: Task) => setQuestion({ act: 'delete', task }), [])
  const askToPurge = useCallback((task: Task) => setQuestion({ act: 'purge', task }), [])

  return (
    <>
      <header className="head-row">
        <h2 className="title">
          <RegButton
            regId="app.secondary-tab-3"
            surface="telemetry"
            className={styles.title}
            title="Back to the top of all tasks"
            onClick={() => {
              setFilter('all')
              setQuery('')
              // If all tasks are already shown without a query, the two calls above change
              // nothing, and only this gives the list a new key.
              setVisit(visit + 1)
            }}
          >
            Telemetry
          </RegButton>
        </h2>
        <RegButton
          regId="app.provider"
          surface="telemetry"
          className={`button small bare push ${styles.providers}`}
          onClick={openProviderSettings}
        >
          Providers
        </RegButton>
      </header>
      <DispatchBar
        onSent={id => {
          // Under “done”, “error” or “deleted” the new task would be out of sight, so the list
          // goes back to all. A query could hide it as well and is emptied below.
          if (filter !== 'running') setFilter('all')
          setQuery('')
          void read([id])
        }}
      />
      <Filters counts={found ? foundCounts : counts} chosen={filter} onChoose={setFilter} />
      {(query || (counts && counts.all > SEEN_AT_ONCE)) && (
        <div className={styles.search}>
          <RegField
            regId="app.search-tasks"
            role="searchbox"
            surface="telemetry"
            className="field small"
            placeholder="Search tasks, agents, projects"
            value={query}
            onChange={event => setQuery(event.target.value)}
          />
        </div>
      )}
      <ErrorLine className={styles.line}>{restoring.error ?? searchError ?? error}</ErrorLine>
      {shown?.length === 0 && whole && (
        <p className={`empty ${styles.line}`}>
          {found ? `No task here matches “${found.query}”.` : EMPTY[filter]}
        </p>
      )}
      {shown && filter === 'deleted' && shown.length > 0 && !found && (
        <div className={`${styles.line} ${styles.all}`}>
          <RegButton
            regId="app.purge-all"
            surface="telemetry"
            className="button small destructive bare"
            onClick={() =>
              setQuestion({ act: 'purge-all', tasks: shown, count: counts?.deleted ?? shown.length })
            }
          >
            Delete all for good
          </RegButton>
        </div>
      )}
      {shown && (
        <TaskList
          key={`${filter} ${visit} ${found?.query}`}
          tasks={shown}
          label={listName(
            'Tasks',
            filter !== 'all' && `under “${NAMES[filter]}”`,
            found && `that match “${found.query}”`,
          )}
          count={(found ? (foundCounts?.[filter] ?? found.ids.size) : counts?.[filter]) ?? shown.length}
          isWhole={whole}
          projects={projects}
          lines={lines}
          more={more}
          onWanted={async id => {
            const task = await bring(id)
            if (!task) return
            // Deleted tasks have a filter of their own, so the list has to change to the one that
            // holds the wanted task. If `bring` finds none, filter and query stay as they are.
            setFilter(isIn('deleted', task) ? 'deleted' : 'all')
            setQuery('')
          }}
          onDelete={askToDelete}
          onRestore={restoring.run}
          onPurge={askToPurge}
        />
      )}
      <Question question={question} onGone={passOn} onDone={read} onClose={() => setQuestion(null)} />
    </>
  )
}

/**
 * Works the app's own controls one after the other. The tab is waited for because it belongs to
 * the settings, which are opened first; a control that isn't found is passed over.
 */
async function openProviderSettings(): Promise<void> {
  await getControl('app.openSettings')?.invoke()
  const tab = await waitForControl('settings.providers')
  await tab?.invoke()
}
