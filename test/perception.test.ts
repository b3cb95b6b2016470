/*
 * Checks how the application takes pictures of the screen and of a browser tab, and when it
 * refuses to. A display and a browser are started once and shared by the stories. The page inside
 * the application is asked for a picture, given the browser's debugging port where a tab is
 * wanted, and the test then reads the files it gets back. The last story looks through the
 * system's processes instead.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { chromium } from 'playwright-core'
import { afterAll, expect } from 'vitest'
import { findBrowser } from '../src/shell/browser/find.ts'
import { startDisplay } from './display.ts'
import { freePort } from './process.ts'
import { storyWith } from './story.ts'

const display = await startDisplay()
const port = await freePort()
/**
 * The resolver rule sends every host name to this machine, so that no page of the test can reach a
 * real site.
 */
const browser = await chromium.launch({
  executablePath: findBrowser(),
  args: ['--no-sandbox', `--remote-debugging-port=${port}`, '--host-resolver-rules=MAP * 127.0.0.1'],
})
afterAll(async () => {
  await browser.close()
  display.end()
})

const story = storyWith(() => ({ env: display.env }))

/**
 * A PNG keeps its width as four big-endian bytes at offset 16. A null path becomes an empty one,
 * which makes the read throw, so a missing picture fails the test.
 */
const widthOf = (path: string | null) => readFileSync(path ?? '').readUInt32BE(16)

story('the screen and the user’s tab are looked at only where that is allowed', async ({ app }) => {
  const { page } = await app.window()
  const desktop = (region?: object) =>
    page.evaluate(area => window.tavik.control.captureDesktop(area as never), region)
  const perceive = (selector?: string) =>
    page.evaluate(([wanted, at]) => window.tavik.control.perceive(wanted, at), [selector, port] as const)
  await expect(desktop()).rejects.toThrow('Computer use is disabled')
  await page.evaluate(() => window.tavik.governance.computerUse.setEnabled(true))

  const [whole, part] = [await desktop(), await desktop({ x: 10, y: 10, width: 300, height: 200 })]
  expect([widthOf(whole.screenshotPath), widthOf(part.screenshotPath)]).toEqual([1600, 300])
  expect(whole.screenshotPath).not.toBe(part.screenshotPath)

  const tab = await browser.newPage()
  // The second heading has no size. It still has to be listed, but without bounds.
  await tab.setContent('<h1>Hello</h1><h1 style="width:0;height:0"></h1>')
  const seen = await perceive('h1')
  expect(seen.elements).toMatchObject([{ text: 'Hello', role: 'h1', bounds: { x: 8 } }, { text: '' }])
  expect(seen.elements?.[1]).not.toHaveProperty('bounds')
  expect(widthOf(seen.screenshotPath)).toBe(1280)
  expect(await perceive()).not.toHaveProperty('elements')

  await tab.route('**', route => route.fulfill({ contentType: 'text/html', body: '<h1>Balance</h1>' }))
  await tab.goto('http://www.paypal.com/')
  const look = page.evaluate(at => window.tavik.control.captureTab(at), port)
  await expect(look).rejects.toThrow('deals with money or passwords')
  expect(await perceive('h1')).toEqual({ screenshotPath: null, elements: [] })

  await tab.close()
  // This port was free a moment ago, so no browser answers there. That gives a description, not a
  // rejection.
  const unheard = await freePort()
  expect(await page.evaluate(at => window.tavik.control.captureTab(at), unheard)).toMatchObject({
    screenshotPath: null,
    description: expect.stringContaining('No Chrome tab reachable'),
  })
})

story('a killed application leaves no program behind that holds pointer and keys', async ({ start }) => {
  const app = await start({ env: display.env })
  const { page } = await app.window()
  await page.evaluate(async () => {
    await window.tavik.governance.computerUse.setEnabled(true)
    await window.tavik.control.captureDesktop()
  })
  const left = () => readdirSync('/proc').filter(pid => /^\d+$/.test(pid) && isDeskOf(app.home.path, pid))
  // One has to be found before the kill, or the empty list afterwards would prove nothing.
  expect(left()).toHaveLength(1)
  await app.kill()
  await expect.poll(left).toEqual([])
})

/**
 * Entries in environ are separated by NUL and compared whole. HOME tells this application from
 * those of other tests. A process that has ended or can't be read counts as no match.
 */
function isDeskOf(home: string, pid: string): boolean {
  try {
    const environment = readFileSync(`/proc/${pid}/environ`, 'utf8').split('\0')
    return environment.includes('DUVEVOV_DESK=1') && environment.includes(`HOME=${home}`)
  } catch {
    return false
  }
}
