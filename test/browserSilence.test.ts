/*
 * Runs the application with Chromium's network log switched on, and searches the log for look-ups
 * of names once the application has quit.
 */
import { readFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect } from 'vitest'
import { story } from './story.ts'

interface NetLog {
  readonly constants: { readonly logEventTypes: Readonly<Record<string, number>> }
  readonly events: readonly { readonly type: number }[]
}

story('the windows’ browser looks up no name, whatever it would like to tell', async ({ home, start }) => {
  const log = home.inside('net.json')
  const app = await start({ home, args: [`--log-net-log=${log}`] })
  const main = await app.window()
  await main.click('app.openSettings')
  // The browser would make its own requests a while after the sign-in.
  await sleep(6000)
  await app.quit()

  const { constants, events }: NetLog = JSON.parse(readFileSync(log, 'utf8'))
  const lookUp = constants.logEventTypes.HOST_RESOLVER_MANAGER_JOB
  // The log itself gives the number for this name. If the name were unknown, the filter would find
  // nothing and the test would pass without having checked anything.
  expect(lookUp).toBeDefined()
  expect(events.filter(({ type }) => type === lookUp)).toEqual([])
})
