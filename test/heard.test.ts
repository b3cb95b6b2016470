/*
 * Checks what a screen reader hears and where the keyboard focus goes, with replies of the model
 * that are queued beforehand. The first story keeps a growing list of expected announcements and
 * compares it with the whole log after each stage, so a repeated or superfluous announcement fails
 * as surely as a lacking one. The second moves between panes by keys and reads the focused element
 * after each move.
 */
import { expect } from 'vitest'
import { button, meetKaelo, say, talk } from './chief.ts'
import { hire } from './hire.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'
import type { AppWindow } from './window.ts'
import { draw, run } from './workflow.ts'

const { addresses, ollama } = await startVendors()
const story = storyWith(() => ({ addresses }))

const announced = ({ page }: AppWindow) =>
  page.getByRole('log', { name: 'Announcements' }).locator('p').allTextContents()

/**
 * Names the focused element by its label, or by its text if it has no label.
 */
const focused = ({ page }: AppWindow) =>
  page.evaluate(() => {
    const { activeElement: element } = document
    return element?.getAttribute('aria-label') ?? element?.textContent
  })

story('a screen reader is told each reply once, what waits, and what is done', async ({ app }) => {
  await meetKaelo(await app.window())
  await hire(await app.window(), { Mira: 'autonomous', Otto: 'supervised' })
  const main = await app.window()
  const reply =
    '## Lamps\n\nWe have **two**:\n\n- Arden\n- Fen\n\n| Lamp | Price |\n| --- | --- |\n| Fen | 112 |'
  ollama.next({ text: reply, rate: 20 })
  await say(main, 'Which lamps do we have?')
  // Marks of Markdown are gone, each list item and table row has its own line, and cells are
  // joined by commas.
  const told = ['Kaelo: Lamps\nWe have two:\nArden\nFen\nLamp, Price\nFen, 112\nNo action']
  await expect.poll(() => announced(main)).toEqual(told)

  const steps = [
    { name: 'List the lamps', agent: 'Mira' },
    { name: 'Write the letter', agent: 'Otto' },
  ]
  // Thirty list items make the result long, so that its last sentence is reached through “Show
  // all” in the approval.
  ollama.next(`## Stock\n\n${'- Arden is **there**.\n'.repeat(30)}\nAnd Fen is sold.`)
  await run(main, await draw(main, 'Harbour', steps, 'List the lamps > Write the letter'))
  told.push('A step waits for you in Approvals: Otto, workflow “Harbour”.')
  await expect.poll(() => announced(main)).toEqual(told)
  // Queued before the approval, since approving lets Otto's step run and ask the model.
  ollama.next({ text: 'Dear neighbours, come and see our lamps.', rate: 20 })
  await main.page.getByRole('button', { name: 'Approvals, 1 waiting', exact: true }).click()
  const stock = main.page.getByRole('region', { name: 'Approvals' })
  await stock.getByText('Arden is there.').first().waitFor()
  await stock.getByRole('button', { name: 'Show all' }).click()
  await stock.getByText('And Fen is sold.').waitFor()
  await button(main, 'approvals.approve').press('Enter')
  await expect.poll(() => focused(main)).toContain('Write the letter')
  told.push('Approved.', 'Workflow “Harbour” is done. Only text.')
  await expect.poll(() => announced(main)).toEqual(told)

  await main.page.reload()
  const again = await app.window()
  // Waits until the old reply is on the page again. Otherwise the empty log could merely mean that
  // nothing has been drawn yet.
  await talk(again).getByText('Arden').waitFor()
  expect(await announced(again)).toEqual([])
  expect(await again.page.locator('main [aria-live]').count()).toBe(0)
})

story('one goes from pane to pane by keyboard, and into the view that one opens', async ({ app }) => {
  await meetKaelo(await app.window())
  const main = await app.window()
  const { keyboard } = main.page
  await main.control('chief.input').focus()
  await keyboard.press('F6')
  await expect.poll(() => focused(main)).toBe('Telemetry')
  await keyboard.press('F6')
  await keyboard.press('Tab')
  await keyboard.press('Enter')
  await expect.poll(() => focused(main)).toBe('Memory')
  await keyboard.press('Shift+F6')
  await expect.poll(() => focused(main)).toBe('Message Kaelo')

  // The chief opens a view while the user is writing.
  await main.invoke('app.play-click-3.events')
  await main.page.getByRole('region', { name: 'Events' }).waitFor()
  // Read once and not polled: the new view is already visible, and the focus must not have left
  // the input.
  expect(await focused(main)).toBe('Message Kaelo')
})
