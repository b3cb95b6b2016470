/*
 * Reads the constitution as Markdown and shows each of its second-level sections as a title with
 * its text. The splitting is done anew on each render, and a text that hasn't been read yet simply
 * gives no sections.
 */
import { ErrorLine, useRequest } from '../../../../../shared/index.ts'
import parts from '../parts.module.css'
import { Section } from '../parts.tsx'
import styles from './Governance.module.css'

/** Shows the rules that nobody can change, not even the user. */
export function ConstitutionViewer() {
  const constitution = useRequest(() => window.tavik.governance.constitution())
  // The splitter puts a newline in front of the text, so a heading on its very first line is found
  // too.
  const guarantees = sectionsOf(constitution.value ?? '')
  return (
    <Section caption="The Constitution">
      <span className={`badge ${parts.quiet}`}>READ ONLY — ENFORCED IN CODE</span>
      <p className="second">
        These guarantees cannot be overridden by any policy, agent, or accumulated trust.
      </p>
      {guarantees.length === 0 && !constitution.error && <p className="empty">Loading…</p>}
      <ErrorLine>{constitution.error}</ErrorLine>
      <ul className={`plain ${styles.guarantees}`}>
        {guarantees.map(({ title, body }) => (
          <li key={title}>
            <h4 className="title">{title}</h4>
            <p className="second">{body}</p>
          </li>
        ))}
      </ul>
    </Section>
  )
}

/** Splits the text into its sections, without what stands before the first. */
const sectionsOf = (markdown: string) =>
  `\n${markdown}`
    .split('\n## ')
    .slice(1)
    .map(section => {
      // If the text has the three lines Intro, ## Scope and Stay local, the piece here holds Scope
      // and Stay local, which become title and body. split returns at least one element, so the
      // default title only satisfies the types.
      const [title = '', ...body] = section.split('\n')
      return { title, body: body.join('\n').trim() }
    })
