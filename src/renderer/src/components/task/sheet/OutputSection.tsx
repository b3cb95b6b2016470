import { Markdown } from '../../../../shared/markdown/Markdown.tsx'
import { grouped } from '../../../lib/wording.ts'
import { LiveText } from './LiveText.tsx'
import { Section } from './Section.tsx'
import styles from './TaskDetailPanel.module.css'

export interface Output {
  readonly liveText: string
  readonly isStreaming: boolean
}

/** `cutOffAt` is the limit that the text has reached, if it ends there. */
export function OutputSection({ liveText, isStreaming, cutOffAt }: Output & { cutOffAt?: number }) {
  return (
    <Section title="Output" mark={isStreaming && <Streaming />}>
      <LiveText isStreaming={isStreaming}>
        {liveText || isStreaming ? (
          <Markdown text={liveText} live={isStreaming} />
        ) : (
          <p className="empty">NO OUTPUT YET</p>
        )}
        {cutOffAt !== undefined && (
          <p className={`second ${styles.cutOff}`}>
            The answer reached its limit of {grouped(cutOffAt)} tokens and ends here. For longer ones, set
            “Max Tokens per Task” higher than that in Settings → Agents → Edit → AI Perms.
          </p>
        )}
      </LiveText>
    </Section>
  )
}

const Streaming = () => (
  <span className={styles.streaming}>
    <span className="pulse">●</span> STREAMING
  </span>
)
