/*
 * Shows a task's text in one of three forms: a message if there is none, parsed entries for a
 * finished answer of a service, or Markdown. The reason for an incomplete text follows below it,
 * inside the same scrolling part.
 */
import { Markdown } from '../../../../shared/markdown/Markdown.tsx'
import { Answer } from './Answer.tsx'
import { LiveText } from './LiveText.tsx'
import { Section } from './Section.tsx'
import styles from './TaskDetailPanel.module.css'

export interface Output {
  readonly liveText: string
  readonly isStreaming: boolean
}

interface OutputSectionProps extends Output {
  /** Why the text is incomplete; absent if it isn't. */
  readonly cutOff?: string
  /** Whether this is the answer of a service. */
  readonly isAnswer: boolean
}

/**
 * A service's answer is shown as Markdown while it streams, and goes to `Answer` once it is whole.
 * An empty text counts as missing only when nothing is streaming, so a stream that has just begun
 * doesn't claim that there is no output.
 */
export function OutputSection({ liveText, isStreaming, cutOff, isAnswer }: OutputSectionProps) {
  return (
    <Section title="Output" mark={isStreaming && <Streaming />}>
      <LiveText isStreaming={isStreaming}>
        {!liveText && !isStreaming ? (
          <p className="empty">NO OUTPUT YET</p>
        ) : isAnswer && !isStreaming ? (
          <Answer text={liveText} />
        ) : (
          <Markdown text={liveText} live={isStreaming} />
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
