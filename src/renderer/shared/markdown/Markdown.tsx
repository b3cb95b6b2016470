import { type ComponentProps, memo, type ReactNode, useEffect, useMemo, useState } from 'react'
import ReactMarkdown, { type Components } from 'react-markdown'
import remarkGfm from 'remark-gfm'
import { forReading } from './format.ts'
import { highlighted } from './highlight.tsx'
import styles from './Markdown.module.css'
import { type OutputSegment, parseOutputSegments } from './segments.ts'

interface MarkdownProps {
  /** What a model wrote, or is writing: the text may grow as often as it likes. */
  readonly text: string
  /** Shows a cursor behind the last letter. */
  readonly live?: boolean
}

/** So many characters are drawn at a time: a long text is there at once, and grows downwards without a halt. */
const AT_ONCE = 5000

/** Text with Markdown and code. Markup in it is shown, never followed, and nothing is loaded from outside. */
export function Markdown({ text, live }: MarkdownProps) {
  const segments = useMemo(() => parseOutputSegments(text), [text])
  const [room, setRoom] = useState(AT_ONCE)
  let length = 0
  const shown = segments.filter(({ content }) => {
    length += content.length
    return length - content.length < room
  })

  const complete = shown.length === segments.length
  useEffect(() => {
    if (complete) return
    const timer = setTimeout(() => setRoom(room + AT_ONCE))
    return () => clearTimeout(timer)
  }, [complete, room])

  return (
    <div className={styles.markdown} data-live={live || undefined}>
      {shown.map((segment, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: text only grows at its end
        <Segment key={index} {...segment} />
      ))}
    </div>
  )
}

const Segment = memo(function Segment(segment: OutputSegment) {
  return segment.type === 'code' ? (
    <CodeBlock language={segment.language}>{segment.content}</CodeBlock>
  ) : (
    <Prose>{segment.content}</Prose>
  )
})

function CodeBlock({ language, children }: { language: string; children: string }) {
  return (
    <figure className={styles.code}>
      <figcaption className="caption">{language}</figcaption>
      <pre>
        <code>{highlighted(children, language)}</code>
      </pre>
    </figure>
  )
}

function Prose({ children }: { children: string }) {
  if (!DEEP.test(children)) {
    try {
      return ReactMarkdown({ remarkPlugins, components, urlTransform, children: notesAsText(children) })
    } catch (error) {
      console.warn('[Markdown] shown as plain text:', error)
    }
  }
  return <p className={styles.plain}>{children}</p>
}

/** A line with so many quotes and lists inside each other would take the page minutes to take apart. */
const DEEP = /^(?:[ \t]*(?:>|[-*+][ \t]|\d+[.)][ \t])){30}/m

const remarkPlugins = [remarkGfm, forReading]
const urlTransform = (address: string) => address

/** Notes and link targets at the foot of a text would otherwise vanish, since their references stand elsewhere. */
const notesAsText = (text: string) => text.replace(/^( {0,3})\[(?=[^\]\n]+\]:)/gm, '$1\\[')

const components: Components = {
  a: ({ href = '', children }) => <Link address={href}>{children}</Link>,
  img: ({ src, alt }) => <Link address={String(src ?? '')}>{alt || String(src)}</Link>,
  pre: ({ children }) => <>{children}</>,
  code: ({ className, children }) => <Code className={className}>{children}</Code>,
  table: ({ node: _, ...props }) => (
    <div className={styles.table}>
      <table {...props} />
    </div>
  ),
}

/** Indented code and code in lists comes here as well; only a block's text ends in a line break. */
function Code({ className, children }: ComponentProps<'code'>) {
  const text = String(children)
  if (!text.endsWith('\n')) return <code className={styles.inline}>{children}</code>
  return <CodeBlock language={className?.replace('language-', '') ?? 'text'}>{text}</CodeBlock>
}

const WEB = ['http:', 'https:', 'mailto:']

function Link({ address, children }: { address: string; children: ReactNode }) {
  if (!URL.canParse(address) || !WEB.includes(new URL(address).protocol)) {
    return (
      <>
        {children} ({address})
      </>
    )
  }
  return (
    <a href={address} title={address} target="_blank" rel="noreferrer">
      {children}
    </a>
  )
}
