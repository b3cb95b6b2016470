/*
 * Checks the HTML that copying puts on the clipboard, and the HTML of a whole text. A helper
 * renders the sample, selects from one text node to another and sends a made-up copy event, whose
 * clipboard is a map that the test reads afterwards. The selection belongs to the document, so it
 * stays in place from one step to the next and has to be set before the event is sent.
 */
import { act } from 'react'
import { expect, test, vi } from 'vitest'
import '../copying.ts'
import { render } from '../testing.tsx'
import { Markdown } from './Markdown.tsx'
import { wholeHtml } from './wholeHtml.tsx'

const TEXT = `Take **two** [here](https://a.example/)

| Lamp | Price |
| --- | ---: |
| Arden | 61 |

- [x] done

\`\`\`js
const x = 1
\`\`\``

const TABLE = '<table border="1" cellspacing="0" cellpadding="4">'

/** What the clipboard gets when a part of the page is copied from one text to another. */
async function copied(from: string, to = from, target?: Element) {
  // Both ends are found by a text node's entire content, so “two” works but a part of a longer
  // text doesn't. If a text occurs twice, the last one counts.
  const { page } = await render(<Markdown text={TEXT} />)
  const texts = document.createTreeWalker(page, NodeFilter.SHOW_TEXT)
  const range = document.createRange()
  while (texts.nextNode()) {
    const text = texts.currentNode as Text
    if (text.data === from) range.setStart(text, 0)
    if (text.data === to) range.setEnd(text, text.length)
  }
  getSelection()?.removeAllRanges()
  getSelection()?.addRange(range)
  return copiedAt(target ? page.appendChild(target) : page)
}

async function copiedAt(place: Element) {
  const data = new Map<string, string>()
  const clipboardData = { setData: (type: string, content: string) => data.set(type, content) }
  // The event has to bubble to reach listeners further up. A plain Event has no clipboard, so one
  // is attached that records each type.
  const event = Object.assign(new Event('copy', { bubbles: true, cancelable: true }), { clipboardData })
  await act(async () => place.dispatchEvent(event))
  return Object.fromEntries(data)
}

test('a whole text has its form, and none of our looks', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false)
  // The 25,000 letters in between push “**end**” out of the first part, so it is bold only if
  // later parts are formatted too.
  const html = await wholeHtml(`${TEXT}\n\n${'word '.repeat(5000)}\n\n**end**`)
  vi.unstubAllGlobals()
  expect(html).not.toMatch(/class=|style=|JS</i)
  expect(html).toContain('Take <strong>two</strong> <a href="https://a.example/">here</a>')
  expect(html).toContain(`${TABLE}<thead><tr><th>Lamp</th>`)
  expect(html).toContain('<li>☑ done</li>')
  expect(html).toContain('<pre><code>const x = 1\n</code></pre>')
  expect(html).toContain('<strong>end</strong>')
})

// The way up from the selection decides: “two” takes its strong along, “Arden” stops at its cell
// and stays bare, and two cells meet in their row, which brings the body and the table with it.
test.each([
  ['a word', ['two'], '<strong>two</strong>'],
  ['a cell', ['Arden'], 'Arden'],
  [
    'cells',
    ['Arden', '61'],
    `${TABLE}<tbody><tr><td>Arden</td><td align="right">61</td></tr></tbody></table>`,
  ],
] as const)('%s is copied with what it needs around it', async (_, [from, to], html) => {
  expect(await copied(from, to)).toMatchObject({ 'text/html': html })
})

test('what has never been in sight is copied as it would look', async () => {
  // An observer that never reports keeps the later parts unformatted. Each run of words has 7500
  // letters and fills a part beyond its 5000, so the sample lands in the third.
  vi.stubGlobal(
    'IntersectionObserver',
    class {
      observe() {}
      disconnect() {}
    },
  )
  const { page } = await render(<Markdown text={`${'word '.repeat(1500)}\n\n`.repeat(2) + TEXT} />)
  expect(page.textContent).toContain('**two**')
  getSelection()?.selectAllChildren(page)
  const { 'text/html': html } = await copiedAt(page)
  vi.unstubAllGlobals()
  expect(html).toContain('<strong>two</strong>')
})

test('what is copied from a field stays the browser’s', async () => {
  expect(await copied('Arden', 'Arden', document.createElement('textarea'))).toEqual({})
})
