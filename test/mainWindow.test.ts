import { expect } from 'vitest'
import { story } from './story.ts'

story('the title bar resizes and closes the window, and with it the application', async ({ start }) => {
  const app = await start()
  const main = await app.window()
  const isMaximized = () => main.page.evaluate(() => window.tavik.window.isMaximized())

  await main.click('titlebar.maximizeToggle')
  await expect.poll(isMaximized).toBe(true)
  await main.invoke('titlebar.maximizeToggle')
  await expect.poll(isMaximized).toBe(false)

  await main.click('titlebar.close')
  expect(await app.ended).toBe(0)
})
