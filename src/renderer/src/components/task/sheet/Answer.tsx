/*
 * Turns a service's answer into cards, each with an optional title, linked where there is a link,
 * and a list of names with their values. The parsing happens in `foundIn`, and its outcome decides
 * between Markdown, an empty message and the cards.
 */
import { useMemo } from 'react'
import { Markdown } from '../../../../shared/markdown/Markdown.tsx'
import { foundIn } from './found.ts'
import styles from './TaskDetailPanel.module.css'

/** Shows the answer of a service. */
export function Answer({ text }: { text: string }) {
  const found = useMemo(() => foundIn(text), [text])
  if (!found) return <Markdown text={text} />
  // An empty list is truthy, so it passes the check above and gets its own message. Falling back
  // to Markdown is for a falsy outcome.
  if (found.length === 0) return <p className="empty">NOTHING FOUND</p>
  return found.map(({ title, facts, link }, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: the answer doesn't change
    <article key={index} className={`${styles.note} ${styles.found}`}>
      {title && (
        <h4 dir="auto">
          {link ? (
            <a href={link} title={link} target="_blank" rel="noreferrer">
              {title}
            </a>
          ) : (
            title
          )}
        </h4>
      )}
      <dl>
        {facts.map(([name, value]) => (
          <div key={name}>
            <dt>{name}</dt>
            <dd dir="auto">{value}</dd>
          </div>
        ))}
      </dl>
    </article>
  ))
}
