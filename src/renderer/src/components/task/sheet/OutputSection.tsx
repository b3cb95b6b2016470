import { Markdown } from '../../../../shared/markdown/Markdown.tsx'
import { LiveBox } from './LiveBox.tsx'
import { Section } from './Section.tsx'
import styles from './TaskDetailPanel.module.css'

export interface Output {
  readonly liveText: string
  readonly isStreaming: boolean
}

export function OutputSection({ liveText, isStreaming }: Output) {
  return (
    <Section title="Output" mark={isStreaming && <Streaming />}>
      <LiveBox isStreaming={isStreaming} height={360}>
        {liveText || isStreaming ? (
          <Markdown text={liveText} live={isStreaming} />
        ) : (
          <p className="empty">NO OUTPUT YET</p>
        )}
      </LiveBox>
    </Section>
  )
}

const Streaming = () => (
  <span className={styles.streaming}>
    <span className="pulse">●</span> STREAMING
  </span>
)
