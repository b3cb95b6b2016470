import { useEffect, useState } from 'react'
import { RegButton, type RegButtonProps } from '../../../shared/index.ts'
import { copyText } from '../../lib/copyText.ts'

const SIGN_MS = 1500

interface CopyButtonProps extends Pick<RegButtonProps, 'regId' | 'surface'> {
  readonly text: string
  /** The same text as Markdown, if it is shown formatted. */
  readonly markdown?: string
  /** The button's label. For a moment after a press, it says that the text is copied. */
  readonly children: string
}

export function CopyButton({ text, markdown, children, ...ids }: CopyButtonProps) {
  const [copied, setCopied] = useState(false)
  useEffect(() => {
    if (!copied) return
    const timer = setTimeout(setCopied, SIGN_MS, false)
    return () => clearTimeout(timer)
  }, [copied])
  const copy = async () => {
    await copyText(text, markdown)
    setCopied(true)
  }
  return (
    <RegButton {...ids} className="button" onClick={copy}>
      {copied ? '✓ Copied' : children}
    </RegButton>
  )
}
