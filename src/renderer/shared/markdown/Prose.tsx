import { Children, type ComponentProps, isValidElement, type ReactNode, useState } from 'react'
import ReactMarkdown, { type Components, type Options } from 'react-markdown'
import remarkGfm from 'remark-gfm'
import { CodeBlock } from './CodeBlock.tsx'
import { forReading } from './format.ts'
import styles from './Markdown.module.css'
import { veil } from './veil.ts'

/** Markdown without the blocks of code that stand by themselves. */
export function Prose({ children }: { children: string }) {
  if (!DEEP.test(children) && !children.split('\n').some(isCrowded)) {
    try {
      return ReactMarkdown({ remarkPlugins, components, urlTransform, children: veil(children) })
    } catch (error) {
      console.warn('[Markdown] shown as plain text:', error)
    }
  }
  return <p className={styles.plain}>{children}</p>
}

/** A line with so many quotes and lists inside each other would take the page minutes to take apart. */
const DEEP = /^(?:[ \t]*(?:>|[-*+][ \t]|\d+[.)][ \t])){30}/m

/** With thousands of signs that could begin or end something, a line would take the page seconds each time. */
const MOST_SIGNS = 3000
const isCrowded = (line: string) =>
  line.length > MOST_SIGNS && (line.match(/[*_~`[\]]/g)?.length ?? 0) > MOST_SIGNS

/** A single tilde stands for a range or for “about”. */
const remarkPlugins: Options['remarkPlugins'] = [[remarkGfm, { singleTilde: false }], notesAsText, forReading]
const urlTransform = (address: string) => address

/**
 * Notes and link targets stay text wherever they stand. They would otherwise vanish: their references stand elsewhere,
 * or hide where a link leads.
 */
function notesAsText(this: { data(): object }) {
  const data: { micromarkExtensions?: object[] } = this.data()
  const without = { disable: { null: ['definition', 'gfmFootnoteDefinition'] } }
  data.micromarkExtensions = [...(data.micromarkExtensions ?? []), without]
}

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

/**
 * Draws code inside a text, and also blocks that are indented or in a list. Only a block's text ends in a line break.
 */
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
  // Signs that nobody sees, and others that look like a point, don't make another text of it.
  const label = textOf(children)
    .normalize('NFKC')
    .replace(/\p{DI}/gu, '')
  const isNamed = !LOOKS_LIKE_ADDRESS.test(label) || `/${bare(address)}`.endsWith(`/${bare(label)}`)
  const link = { href: address, title: address, target: '_blank', rel: 'noreferrer' }
  if (isNamed) return <a {...link}>{children}</a>
  const isHidden = siteOf(address) !== siteOf(label) || bare(address).length > bare(label).length
  return isHidden ? <HiddenLink link={link} label={label} /> : <a {...link}>{address}</a>
}

const textOf = (children: ReactNode): string =>
  Children.toArray(children)
    .map(child =>
      isValidElement<{ children?: ReactNode }>(child) ? textOf(child.props.children) : String(child),
    )
    .join('')

/** “Node.js” is a name, and so is a file's with which the address ends. */
const LOOKS_LIKE_ADDRESS = /^\s*(?:https?:\/\/|www\.|[^\s/@\p{Lu}]+\.[^\s/@\p{Lu}\p{N}]{2,}(?:[/:?#]|\s*$))/u
const bare = (address: string) => address.trim().replace(/^(?:https?:\/\/|mailto:)|\/$/gi, '')
const siteOf = (address: string) => URL.parse(`https://${bare(address)}`)?.host

interface HiddenLinkProps {
  link: ComponentProps<'a'>
  label: string
}

/**
 * A link whose text names another address than the one to which it leads. The real one is shown, and opened only by a
 * second press.
 */
function HiddenLink({ link, label }: HiddenLinkProps) {
  const [isAsking, setAsking] = useState(false)
  return (
    <>
      <button type="button" className={styles.link} aria-expanded={isAsking} onClick={() => setAsking(true)}>
        {link.href}
      </button>
      {isAsking && (
        <span className={styles.hidden} role="alert">
          {' '}
          The text of this link said “{label}”, but it leads here. <a {...link}>Open it all the same</a>
        </span>
      )}
    </>
  )
}
