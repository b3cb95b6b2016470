import { expect } from 'vitest'
import type { App } from './app.ts'
import { meetKaelo } from './chief.ts'
import { story } from './story.ts'

const TITLE = 'Kaelo — Voice Cockpit'

const cockpit = async (app: App) => (await app.person.look()).find(({ title }) => title === TITLE)
const toggle = (app: App) => app.orb('overlayBridge.cockpitToggle()')

story(
  'a double click opens the cockpit where it was left, brings it back, and closes it',
  async ({ start, home }) => {
    const app = await start({ home })
    const main = await app.window()
    await meetKaelo(main)
    await toggle(app)
    const { page } = await app.window('cockpit/index')
    await expect.poll(() => cockpit(app)).toMatchObject({ isVisible: true, isFocused: true })

    await page.evaluate(() => window.tavik.window.maximizeToggle())
    const stored = () => home.query("SELECT value FROM app_prefs WHERE key = 'chief_cockpit_placement'")
    await expect.poll(stored).toEqual([{ value: '{"x":510,"y":220,"width":900,"height":640}' }])
    await page.evaluate(() => window.tavik.window.minimize())
    await toggle(app)
    await expect.poll(() => cockpit(app)).toMatchObject({ isMinimized: false, isFocused: true })
    await toggle(app)
    await expect.poll(() => cockpit(app)).toBeUndefined()

    // Without its page it would be a window without buttons.
    await toggle(app)
    const again = await app.window('cockpit/index')
    const session = await again.page.context().newCDPSession(again.page)
    session.send('Page.crash').catch(() => {})
    await expect.poll(() => cockpit(app)).toBeUndefined()
  },
)
