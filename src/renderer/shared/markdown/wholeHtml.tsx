import { startTransition } from 'react'
import { createRoot } from 'react-dom/client'
import { cleanHtml } from './cleanHtml.ts'
import { Markdown } from './Markdown.tsx'

/** A text with Markdown as other programs understand it, from its beginning to its end. The page stays at work. */
export async function wholeHtml(text: string): Promise<string> {
  const place = document.body.appendChild(document.createElement('div'))
  place.hidden = true
  const { promise: drawn, resolve, reject } = Promise.withResolvers<unknown>()
  const root = createRoot(place, { onUncaughtError: reject })
  startTransition(() =>
    root.render(
      <div ref={resolve}>
        <Markdown text={text} isWhole />
      </div>,
    ),
  )
  try {
    await drawn
    const range = document.createRange()
    range.selectNodeContents(place)
    return cleanHtml(range)
  } finally {
    root.unmount()
    place.remove()
  }
}
