import { join } from 'node:path'
import type * as Electron from 'electron'
import { startApp } from './app.ts'
import type { Home } from './home.ts'

/** The main file of a small application that runs functions of a test as its own code. */
export const FIXTURE = join(import.meta.dirname, 'fixture/main/index.js')

export type Fixture = Awaited<ReturnType<typeof startFixture>>

export async function startFixture(home: Home, env: NodeJS.ProcessEnv = {}) {
  const app = await startApp({
    home,
    main: FIXTURE,
    env: { FIXTURE_MEDIA: 'granted', ...env },
    args: ['--use-fake-device-for-media-stream'],
  })
  const { page } = await app.window()
  await page.waitForLoadState()
  return {
    ...app,
    page,
    /** Runs a function in the main process. It gets Electron and the page's window. */
    run: <Result, Args extends unknown[]>(
      code: (electron: typeof Electron, window: Electron.BrowserWindow, ...args: Args) => Result,
      ...args: Args
    ): Promise<Awaited<Result>> =>
      page.evaluate(
        ([code, args]) => Reflect.get(globalThis, 'fixture').run(code, args),
        [String(code), args],
      ),
  }
}
