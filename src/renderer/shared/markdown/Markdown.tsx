import { memo, useEffect, useMemo } from 'react'
import { CodeBlock } from './CodeBlock.tsx'
import styles from './Markdown.module.css'
import { Prose } from './Prose.tsx'
import { inParts, type OutputSegment, parseOutputSegments } from './segments.ts'
import { useNear } from './useNear.ts'

interface MarkdownProps {
  /** What a model wrote, or is writing: the text may grow as often as it likes. */
  readonly text: string
  /** Shows a cursor behind the last letter. */
  readonly live?: boolean
  /** Formats all of it at once. */
  readonly isWhole?: boolean
}

/**
 * Text with Markdown and code. Markup in it is shown, never followed, and nothing is loaded from outside. However
 * long it is, only what comes into sight is formatted; the rest is there as it was written.
 */
export function Markdown({ text, live = false, isWhole = false }: MarkdownProps) {
  const parts = useMemo(() => inParts(parseOutputSegments(text)), [text])
  return (
    <div className={styles.markdown}>
      {parts.map((segments, index) => {
        const isWritten = live && index === parts.length - 1
        // biome-ignore lint/suspicious/noArrayIndexKey: text only grows at its end
        return <Part key={index} segments={segments} live={isWritten} isFirst={isWhole || index === 0} />
      })}
    </div>
  )
}

interface PartProps {
  readonly segments: readonly OutputSegment[]
  readonly live: boolean
  readonly isFirst: boolean
}

const Part = memo(function Part({ segments, live, isFirst }: PartProps) {
  const { ref, isNear, draw } = useNear<HTMLDivElement>(isFirst || live)
  useEffect(() => {
    if (isNear) return
    // If this part is copied without ever having been in sight, it is formatted first.
    const copy = () => ref.current && getSelection()?.containsNode(ref.current, true) && draw()
    document.addEventListener('copy', copy, true)
    return () => document.removeEventListener('copy', copy, true)
  }, [isNear, ref, draw])
  return (
    <div ref={ref} className={styles.part} data-live={live || undefined}>
      {isNear ? (
        segments.map((segment, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: text only grows at its end
          <Segment key={index} {...segment} />
        ))
      ) : (
        <p className={styles.plain}>{segments.map(({ content }) => content).join('\n')}</p>
      )}
    </div>
  )
}, isSame)

/** All but the last part of a growing text stay as they are. */
function isSame(a: PartProps, b: PartProps): boolean {
  if (a.live !== b.live || a.segments.length !== b.segments.length) return false
  return a.segments.every((segment, index) => {
    const other = b.segments[index]
    return other?.content === segment.content && languageOf(other) === languageOf(segment)
  })
}

const languageOf = (segment: OutputSegment) => (segment.type === 'code' ? segment.language : null)

const Segment = memo(function Segment(segment: OutputSegment) {
  return segment.type === 'code' ? (
    <CodeBlock language={segment.language}>{segment.content}</CodeBlock>
  ) : (
    <Prose>{segment.content}</Prose>
  )
})
