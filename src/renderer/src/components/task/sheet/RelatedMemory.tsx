/*
 * Looks up notes that resemble the task's request and shows the best few. `relatedTo` searches
 * without a scope and, if the task's project is found, in that project's scope, then merges both
 * by score. The request is tied to the task's id.
 */
import type { MemoryScope, Project, RecallHit, Task } from '../../../../../contract/index.ts'
import { projectOf, requestOf } from '../../../../../contract/tasks.ts'
import { ErrorLine, useRequest } from '../../../../shared/index.ts'
import { shortTitle } from '../../../lib/wording.ts'
import { Section } from './Section.tsx'
import styles from './TaskDetailPanel.module.css'

const MOST = 4

/** Notes that belong to no project, and those of the task's own. */
async function relatedTo(task: Task): Promise<RecallHit[]> {
  // Archived projects are included, so a task keeps its project's notes after archiving. If the id
  // isn't in the list, the search without a scope remains.
  const { memoryVault, projects } = window.tavik
  const projectId = projectOf(task)
  const all = projectId ? await projects.list({ includeArchived: true }) : []
  const project = all.find(({ id }) => id === projectId)
  const scopes = [undefined, ...(project ? [scopeOf(project)] : [])]
  // Each search asks for the full number, since the best four may all come from one scope. Two
  // searches give up to eight hits, of which the four highest scores stay. If one search fails,
  // the whole request does.
  const found = await Promise.all(scopes.map(scope => memoryVault.recall(requestOf(task), MOST, scope)))
  return found
    .flat()
    .sort((a, b) => b.score - a.score)
    .slice(0, MOST)
}

const scopeOf = ({ id: projectId, clientId }: Project): MemoryScope =>
  clientId ? { type: 'client', clientId, projectId } : { type: 'personal', projectId }

export function RelatedMemory({ task }: { task: Task }) {
  const { value: notes, error } = useRequest(() => relatedTo(task), [task.id])
  return (
    <Section title="Related memory">
      <ErrorLine>{error}</ErrorLine>
      {notes?.length === 0 && <p className="empty">NO RELATED MEMORY FOUND.</p>}
      {notes?.map(({ filePath, title, relevantExcerpt, agentId }) => (
        <article key={filePath} className={styles.note} data-tvk-work-of={agentId}>
          <h4>{shortTitle(title).toUpperCase()}</h4>
          <p dir="auto">{relevantExcerpt}</p>
        </article>
      ))}
    </Section>
  )
}
