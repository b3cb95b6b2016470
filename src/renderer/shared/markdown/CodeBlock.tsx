import { memo, useMemo } from 'react'
import { highlighted } from './highlight.tsx'
import styles from './Markdown.module.css'
import { useNear } from './useNear.ts'

/** Code is coloured piece by piece, so that a long block costs no more than what is seen of it. */
export function CodeBlock({ language, children }: { language: string; children: string }) {
  const pieces = useMemo(() => codePieces(children), [children])
  return (
    <figure className={styles.code}>
      <figcaption className="caption">{language}</figcaption>
      <pre>
        {pieces.map((piece, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: text only grows at its end
          <Piece key={index} language={language} isFirst={index === 0}>
            {piece}
          </Piece>
        ))}
      </pre>
    </figure>
  )
}

interface PieceProps {
  readonly language: string
  readonly isFirst: boolean
  readonly children: string
}

const Piece = memo(function Piece({ language, isFirst, children }: PieceProps) {
  const { ref, isNear } = useNear<HTMLElement>(isFirst)
  const lines = children.match(/\n/g)?.length ?? 1
  return (
    <code ref={ref} style={{ containIntrinsicHeight: `auto ${lines}lh` }}>
      {isNear ? highlighted(children, language) : children}
    </code>
  )
})

/**
 * The pieces of code that are coloured by themselves. Best is a cut after an empty line, before code that begins at the
 * margin; else after any line, and in a line without an end anywhere.
 */
const PIECE = /[\s\S]{1,5000}$|[\s\S]{2000,5000}?\n\r?\n(?=\S)|[\s\S]{0,4999}\n|[\s\S]{5000}/g

export const codePieces = (code: string): readonly string[] => code.match(PIECE) ?? [code]
