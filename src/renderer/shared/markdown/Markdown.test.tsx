/*
 * Draws short Markdown texts into a page and compares what a reader gets: the text, the elements
 * around it, and what a link does when it is pressed. The cases go through one helper that draws a
 * finished text, except for the empty live answer, which is rendered directly. Several compare the
 * page's whole text with the input, so a sign that was taken for markup fails them by being
 * absent. Where formatting is wanted, the elements themselves are queried.
 */
import { act } from 'react'
import { expect, test } from 'vitest'
import { render } from '../testing.tsx'
import { Markdown } from './Markdown.tsx'

async function shown(text: string) {
  const { page } = await render(<Markdown text={text} />)
  return page
}

test('markup is shown as text, and only web and mail addresses can be followed', async () => {
  const page = await shown(
    [
      '<script>alert(1)</script>',
      'Before <img src=x onerror=alert(1)> after',
      '[a](javascript:alert(1)) [b](file:///etc/passwd) [c](https://example.com/c) <mailto:d@example.com>',
      '![picture](https://example.com/e.png)',
      '[^1]: A note without its place',
    ].join('\n\n'),
  )
  expect(page.querySelector('script, img, iframe')).toBeNull()
  // The picture is a link to its address, so nothing is loaded for it. Link accepts http, https
  // and mailto; the other two targets are written in parentheses behind their text, which is why
  // the loop below still finds them.
  expect([...page.querySelectorAll('a')].map(link => link.getAttribute('href'))).toEqual([
    'https://example.com/c',
    'mailto:d@example.com',
    'https://example.com/e.png',
  ])
  for (const part of [
    '<script>alert(1)</script>',
    '<img src=x onerror=alert(1)>',
    'javascript:alert(1)',
    'file:///etc/passwd',
    '[^1]: A note',
  ]) {
    expect(page.textContent).toContain(part)
  }
})

test.each([
  ['[lamps](https://a.example/take?d=4711)', 'lamps', false],
  ['[Node.js](https://node.example)', 'Node.js', false],
  ['[read.me](https://a.example/files/read.me)', 'read.me', false],
  ['www.a.example and <https://a.example/b>', 'www.a.example', false],
  ['[https://a.example/long](https://a.example/)', 'https://a.example/', false],
  ['[https://a.example/lamps](https://a.example/take?d=4711)', 'https://a.example/take?d=4711', true],
  ['[**a.example**](https://evil.example)', 'https://evil.example', true],
  ['[\u2066https://a․example\u2069](https://evil.example)', 'https://evil.example', true],
])('%s reads as %s, and asks before it is followed: %s', async (text, label, asks) => {
  const page = await shown(text)
  const link = page.querySelector<HTMLElement>('a, button')
  // A link that asks is a button without an href until it is pressed; the anchor appears only with
  // the question.
  expect([link?.textContent, link?.hasAttribute('href')]).toEqual([label, !asks])
  await act(async () => link?.click())
  expect(page.textContent?.includes('Open it all the same')).toBe(asks)
})

// The prefixes put the definition at the top level, in a quote, in a list and in a list within a
// quote, since each of these could otherwise take it out of the text.
test.each(['', '> ', '- ', '> 1. '])(
  'a link’s target below the text, after “%s”, stays text',
  async before => {
    const page = await shown(
      `[Compare prices][1] and[^2]\n\n${before}[1]: https://a.example/?d=4711\n\n${before}[^2]: Or`,
    )
    expect(page.textContent).toContain('[Compare prices][1] and[^2]')
    expect(page.textContent).toContain('[1]: https://a.example/?d=4711')
    expect(page.textContent).toContain('[^2]: Or')
  },
)

test('columns keep their blanks, and sentences stay text', async () => {
  const columns = ' Lamp      Price\nArden S      61\n  Cable       5'
  const sentences = 'It is done.  All is well.\nThe end.  Really.'
  const page = await shown(`${columns}\n\n${sentences}`)
  // The first line's leading blank survives because the block is cut from the source at the start
  // of the line, not of the paragraph. The line break at the end is what makes Code draw a block.
  expect(page.querySelector('pre')?.textContent).toBe(`${columns}\n`)
  expect(page.querySelector('p')?.textContent).toContain('It is done.')
})

test.each([
  '5~10 days and 20~30 euros',
  '3*4*5 = 60, 2**3**2 = 512, 2*pi*r, a*b*c, length*width*height, x*y and (1+2)*(3+4)*(5+6)',
  'Inline $a*b*c$ and \\(x^2 \\cdot y_1*y_2*3\\)',
  'https://a.example/3*4*5',
  'x**2 + y**2, x**(y+1) + z**(w+1)',
  '(a+b)**n + (c+d)**n',
  'src/**/*.ts, **/*.md and __init__.py',
  '*In C:\\Users\\Ada\\.config, D:\\_old\\*.txt',
])('%s reads as it was written', async text => {
  expect((await shown(text)).textContent).toBe(text)
})

test('a formula of several lines stays one', async () => {
  const formula = '\\[\na\n+ b\n=\n\\frac{1}{2}\n\\]'
  const page = await shown(`So:\n${formula}`)
  // By itself, “+ b” would begin a list, and “=” would turn the lines above it into a heading.
  expect(page.querySelector('ul, h1')).toBeNull()
  expect(page.textContent).toBe(`So:\n${formula}`)
})

test('figures and amounts may be emphasised', async () => {
  const page = await shown(
    '*un*happy **K**ey **5**, **6$** or **$7**, *8* ~~9~~ `3*4*5` **$x*y*z$** (税込)**500円** **「価格」**は、重要な**「納期」**です **Note:**this **/home/ada** **www.a.example**, **b**, c',
  )
  // One query for all four elements gives them in the order of the page, so the list also fails if
  // anything else is marked, such as the closing “c”.
  const marked = [...page.querySelectorAll('strong, em, del, code')].map(each => each.textContent)
  expect(marked).toEqual([
    'un',
    'K',
    '5',
    '6$',
    '$7',
    '8',
    '9',
    '3*4*5',
    '$x*y*z$',
    '500円',
    '「価格」',
    '「納期」',
    'Note:',
    '/home/ada',
    'www.a.example',
    'b',
  ])
})

test('only a line break is followed in a table', async () => {
  const page = await shown('| a |\n|---|\n| one<br>two <b>three</b> |')
  expect(page.querySelector('td')?.innerHTML).toMatch(/^one<br>\s*two &lt;b&gt;three&lt;\/b&gt;$/)
})

// None of these reaches the parser. A thousand quotes exceed the thirty levels that DEEP allows,
// and 6000 pairs make 12,000 signs in one line, where isCrowded allows 3000. The 18,003 letters
// also stay below the 20,000 at which a line is cut, so each text is one paragraph.
test.each([
  ['is nested without end', '> '.repeat(1000)],
  ['begins to be bold again and again', '**a'.repeat(6000)],
  ['begins to be crossed out again and again', '~~a'.repeat(6000)],
])('text that %s is shown as it was written, and at once', async (_what, beginning) => {
  const text = `${beginning}end`
  const begun = performance.now()
  expect((await shown(text)).textContent).toBe(text)
  expect(performance.now() - begun).toBeLessThan(500)
})

test('an answer that has not begun is a place for its cursor', async () => {
  const { page } = await render(<Markdown text="" live />)
  // No segments still make one empty part, and as the last one it carries data-live.
  expect(page.querySelectorAll('[data-live]:empty')).toHaveLength(1)
})

test('line breaks stay, and code has its colours where the language is known', async () => {
  const page = await shown('One\ntwo\n\n```js\nconst x = 1\n```\n\n```klingon\nnuqneH\n```')
  expect(page.querySelectorAll('br')).toHaveLength(1)
  expect(page.querySelector('.hljs-keyword')?.textContent).toBe('const')
  expect(page.textContent).toContain('nuqneH')
})
