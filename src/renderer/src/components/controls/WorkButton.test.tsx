/*
 * Renders two buttons that share one `underWay` flag and checks that the focus returns to the one
 * that had it.
 */
import { expect, test } from 'vitest'
import { render } from '../../../shared/testing.tsx'
import { WorkButton } from './WorkButton.tsx'

test('of the buttons that wait for the same work, the pressed one has the focus afterwards', async () => {
  const buttons = (underWay: boolean) =>
    ['Check', 'Report'].map(name => (
      <WorkButton key={name} regId={name} underWay={underWay}>
        {name}
      </WorkButton>
    ))
  const { page, rerender } = await render(buttons(false))
  const pressed = page.querySelector<HTMLElement>('[data-tvk-control="Report"]')
  pressed?.focus()
  await rerender(buttons(true))
  // A browser takes the focus from a disabled button once it draws.
  pressed?.blur()
  // The button takes the focus back only if nothing else has it, so the page body must have it
  // here.
  expect(document.activeElement).toBe(document.body)
  await rerender(buttons(false))
  expect(document.activeElement).toBe(pressed)
})
