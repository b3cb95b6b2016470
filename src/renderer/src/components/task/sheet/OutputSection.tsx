import { Markdown } from '../../../../shared/markdown/Markdown.tsx'
import { LiveText } from './LiveText.tsx'
import { Section } from './Section.tsx'
import styles from './TaskDetailPanel.module.css'

export interface Output {
  readonly liveText: string
  readonly isStreaming: boolean
}

/** `cutOff` says why the text ends in the middle, if it does. */
export function OutputSection({ liveText, isStreaming, cutOff }: Output & { cutOff?: string }) {
  return (
    <Section title="Output" mark={isStreaming && <Streaming />}>
      <LiveText isStreaming={isStreaming}>
        {liveText || isStreaming ? (
          <Markdown text={liveText} live={isStreaming} />
        ) : (
          <p className="empty">NO OUTPUT YET</p>
        )}
        {cutOff && <p className={`second ${styles.cutOff}`}>{cutOff}</p>}
      </LiveText>
    </Section>
  )
}

const Streaming = () => (
  <span className={styles.streaming}>
    <span className="pulse">●</span> STREAMING
  </span>
)
