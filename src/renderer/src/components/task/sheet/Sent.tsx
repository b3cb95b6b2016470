import type { Task } from '../../../../../contract/index.ts'
import { Details } from '../../../../shared/details/Details.tsx'
import { Section } from './Section.tsx'
import styles from './TaskDetailPanel.module.css'

/** What a task has had services do, be it only a draft, as the user would have read it in a question. */
export function Sent({ id, meta: { sent = [], unanswered } }: Pick<Task, 'id' | 'meta'>) {
  // Some tools are called without any value, and the one that was is named above.
  if (sent.length < 2 && !sent[0]?.fields.length) return null
  return (
    <Section title={unanswered ? 'Asked for' : 'Carried out'}>
      {sent.map(({ title, fields }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the same can be sent twice, and it never changes
        <div key={index} className={styles.sent}>
          {sent.length > 1 && <h4 dir="auto">{title}</h4>}
          <Details regId={`taskDetail.sent.${id}.${index}`} surface="taskDetail" details={fields} />
        </div>
      ))}
    </Section>
  )
}
