import { expect, test } from 'vitest'
import { RegField } from '../../../shared/index.ts'
import { render } from '../../../shared/testing.tsx'
import { readOpenSurface } from './readSurface.ts'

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
      <div style={{ display: 'none' }}>
        <p>hidden</p>
      </div>
      <style>{'.hidden {}'}</style>
    </div>
  )
  const { rerender } = await render(view(false))
  const seen = ['Reading lamps', '3', 'Study', 'Room: ', 'lit: on', 'notes:\nWarm\nlight', 'Colour: White']
  expect(read()).toBe(seen.join('\n'))
  await rerender(view(true))
  expect(read()).toBe(seen.join('\n'))
})

test('the screen around the last control is read, else the view, else the settings', async () => {
  const surface = (name: string, hidden = false) => (
    <div key={name} hidden={hidden} data-tvk-read-surface={name}>
      <p>{name}</p>
    </div>
  )
  const { page, rerender } = await render([surface('settings'), surface('chat'), surface('secondary')])
  const chat = page.querySelector('[data-tvk-read-surface="chat"] p')
  expect([read(chat), read(page), read()]).toEqual(['chat', 'secondary', 'secondary'])
  await rerender([surface('settings'), surface('chat', true)])
  expect(read(chat)).toBe('settings')
  await rerender([])
  expect(read()).toBe('')
})

test('what lies on top is read first, and nothing twice', async () => {
  await render(
    <div data-tvk-read-surface="secondary">
      <p>list</p>
      <div role="dialog" aria-modal="true">
        <p>sheet</p>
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
  expect(read()).toBe('question\nsheet\nlist\nfoot')
})

test('a very long screen is cut, and says so', async () => {
  await render(<p data-tvk-read-surface="secondary">{'x'.repeat(20_001)}</p>)
  expect(read()).toBe(`${'x'.repeat(20_000)}\n…[truncated]`)
})
