/*
 * Renders small screens and compares the text that readOpenSurface() makes of them. The cases go
 * from what counts as readable, through which part of the page is chosen, to how long texts are
 * cut and how an agent's work stays marked. Expected texts have one line for each piece, so a
 * changed order or a lost label shows up at once.
 */
import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import { withoutMarks } from '../../../../contract/workOf.ts'
import { RegField } from '../../../shared/index.ts'
import { render } from '../../../shared/testing.tsx'
import { Older } from '../../components/views/Older.tsx'
import { readOpenSurface } from './readSurface.ts'

vi.stubGlobal(
  'IntersectionObserver',
  class {
    observe() {}
    disconnect() {}
  },
)

const read = (anchor: Element | null = null) => readOpenSurface(document, anchor)

test('a screen is read as a person sees it, without what is hidden or secret', async () => {
  const view = (keyIsShown: boolean) => (
    <div data-tvk-read-surface="secondary">
      <h2>
        {'  Reading \n lamps '}
        <b>3</b>
      </h2>
      <input placeholder="" name="room" defaultValue="Study" />
      <input placeholder="Room" defaultValue="" />
      <input type="checkbox" name="lit" defaultChecked />
      <textarea name="notes" defaultValue={'Warm\nlight'} />
      <select aria-label="Colour" defaultValue="w">
        <option value="c">Cold</option>
        <option value="w"> White </option>
      </select>
      <RegField regId="lamp.key" label="Key" type={keyIsShown ? 'text' : 'password'} defaultValue="hunter2" />
      <input type="hidden" value="hidden" />
      <p hidden>hidden</p>
      <p aria-hidden="true">hidden</p>
      <p data-tvk-unread>A skill, which the chief reads as others' words</p>
      <div style={{ display: 'none' }}>
        <p>hidden</p>
      </div>
      <style>{'.hidden {}'}</style>
    </div>
  )
  const { rerender } = await render(view(false))
  // The first field has an empty placeholder. fieldLabel() takes the first attribute that exists,
  // even an empty one, so 'Study' stands without its name 'room'. The second is empty but
  // labelled, and is read as 'Room: '.
  const seen = ['Reading lamps', '3', 'Study', 'Room: ', 'lit: on', 'notes:\nWarm\nlight', 'Colour: White']
  expect(await read()).toBe(seen.join('\n'))
  await rerender(view(true))
  // The key is an ordinary text field now, so its type no longer gives it away. It is left out
  // because of data-tvk-secret.
  expect(await read()).toBe(seen.join('\n'))
})

test('the screen around the last control is read, else the view, else the settings', async () => {
  const surface = (name: string, hidden = false) => (
    <div key={name} hidden={hidden} data-tvk-read-surface={name}>
      <p>{name}</p>
    </div>
  )
  const { page, rerender } = await render([surface('settings'), surface('chat'), surface('secondary')])
  const chat = page.querySelector('[data-tvk-read-surface="chat"] p')
  // `page` lies in no surface, so it leads to the view, just like no anchor at all.
  expect(await Promise.all([read(chat), read(page), read()])).toEqual(['chat', 'secondary', 'secondary'])
  await rerender([surface('settings'), surface('chat', true)])
  // The paragraph is still in the page, but its surface is hidden now. It doesn't count as open,
  // and with no view there the settings are next.
  expect(await read(chat)).toBe('settings')
  await rerender([])
  expect(await read()).toBe('')
})

test('with a sheet open only that is read, what lies on top first, unless the user is writing there', async () => {
  const { page } = await render(
    <div data-tvk-read-surface="secondary">
      <p>list</p>
      <div role="dialog" aria-modal="true">
        <p>sheet</p>
        <input placeholder="Reason" />
        <div role="dialog" aria-modal="true">
          question
        </div>
      </div>
      <div hidden>
        <div role="dialog" aria-modal="true">
          hidden
        </div>
      </div>
      <p>foot</p>
    </div>,
  )
  // The inner dialog comes later in the page and so lies on top. It is read as a layer of its own
  // and skipped within the sheet, or 'question' would appear twice. The third dialog is left out,
  // since the element around it is hidden.
  expect(await read()).toBe('question\nsheet\nReason: ')
  page.querySelector('input')?.focus()
  expect(await read()).toBe('question\nsheet\nReason: \nlist\nfoot')
})

test('a very long screen is cut, and says so', async () => {
  await render(<p data-tvk-read-surface="secondary">{'x'.repeat(20_001)}</p>)
  // This text stands in no list row, so it is cut within: its end is at 20,001, one over the
  // limit, and one letter is dropped.
  expect(await read()).toBe(`${'x'.repeat(20_000)}\n…[truncated]`)
})

/**
 * Starts with 5 rows, and each call of onMore adds 5, while aria-setsize says that there are 900
 * in all.
 */
function List() {
  const [count, setCount] = useState(5)
  const rows = Array.from({ length: count }, (_, row) => `Lamp ${row} ${'x'.repeat(990)}`)
  return (
    <ul data-tvk-read-surface="secondary" aria-label="Lamps, only those that are on">
      {rows.map(row => (
        <li key={row} aria-setsize={900}>
          {row}
          <b>on</b>
        </li>
      ))}
      <Older key={count} regId="lamps.older" surface="lamps" onMore={() => setCount(count + 5)}>
        Older lamps
      </Older>
    </ul>
  )
}

test('a long list is read to its last whole row, with its name and the number of the others', async () => {
  await render(<List />)
  const [name, first, , ...rest] = (await read()).split('\n')
  expect([name, first?.slice(0, 6)]).toEqual(['Lamps, only those that are on', 'Lamp 0'])
  // `rest` lacks the two lines of the first row but has the closing note. For 19 rows that is 36 +
  // 1 lines, and (37 + 1) / 2 = 19.
  const shown = (rest.length + 1) / 2
  expect(rest.slice(-2)).toEqual(['on', `…[truncated: ${900 - shown} rows left out]`])
  // The name ends at 29. Ten rows of 1001 characters and nine of 1002, with their line breaks,
  // lead to 19,057. The twentieth would pass 20,000, so it is left out whole, and the note says
  // 881.
  expect(shown).toBe(19)
})

test('an agent’s work stays marked in each of its lines, however it is cut', async () => {
  await render(
    <div data-tvk-read-surface="secondary">
      <p>Done</p>
      <section data-tvk-work-of="mira-12345">
        <textarea name="request" defaultValue={'Where is\nthe key?'} />
        <p data-tvk-work-of="otto-12345">Under the mat</p>
      </section>
      <p>10:02</p>
    </div>,
  )
  const text = await read()
  expect(withoutMarks(text)).toBe('Done\nrequest:\nWhere is\nthe key?\nUnder the mat\n10:02')
  expect(withoutMarks(text, ['otto-12345'], '(kept)')).toBe(
    'Done\nrequest:\nWhere is\nthe key?\n(kept)\n10:02',
  )
  // Cuts the text at each possible place and then adds a line. Nothing of the agent's work may
  // show, even if its mark is cut in two, and the added line mustn't be swallowed with it.
  for (let end = 0; end <= text.length; end++) {
    const told = withoutMarks(`${text.slice(0, end)}\nmore`, ['mira-12345'], '(kept)')
    expect(told).toMatch(/^D?o?n?e?\n(\(kept\)\n)?[10:2]*\n?more$/)
  }
})
