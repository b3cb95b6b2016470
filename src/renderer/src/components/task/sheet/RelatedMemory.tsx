import type { Task } from '../../../../../contract/index.ts'
import { requestOf } from '../../../../../contract/tasks.ts'
import { ErrorLine } from '../../../../shared/ErrorLine.tsx'
import { useRequest } from '../../../../shared/index.ts'
import { shortTitle } from '../../../lib/wording.ts'
import { Section } from './Section.tsx'
import styles from './TaskDetailPanel.module.css'

export function RelatedMemory({ task }: { task: Task }) {
  const { value: notes, error } = useRequest(
    () => window.tavik.memoryVault.recall(requestOf(task), 4),
    [task.id],
  )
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
