import { mkdirSync } from 'node:fs'
import { resolve } from 'node:path'
import type { Locator, Page } from 'playwright-core'
import type { Flow, FlowRun } from '../src/contract/index.ts'

/** The functions that a page has for using its controls by id. */
interface ControlHandle {
  has(id: string): boolean
  readState(id: string): unknown
  get(id: string): { invoke(input?: unknown): unknown; getEl(): Element | null } | undefined
  list(): { id: string; surface: string; kind: string; label?: string }[]
  dupes(): string[]
}

declare global {
  interface Window {
    readonly __tvkControls: ControlHandle
    /** Plays the chief's actions on the page. */
    readonly __tvkPlayer: {
      run(flow: Flow): Promise<FlowRun>
      setReducedMotion(flag: boolean): void
    }
  }
}

export type AppWindow = ReturnType<typeof drive>

/** A window for tests. Controls are used by their ids, and everything else with `page`. */
export function drive(page: Page) {
  page.setDefaultTimeout(20_000)
  const control = (id: string): Locator => page.locator(`[data-tvk-control="${id}"]`)
  const controls = () => page.evaluate(() => window.__tvkControls?.list() ?? [])
  async function waitForControl(id: string): Promise<void> {
    try {
      await page.waitForFunction(name => window.__tvkControls?.has(name), id)
    } catch {
      const present = (await controls()).map(each => each.id).join(', ')
      throw new Error(`There is no control '${id}'. These are there: ${present}`)
    }
  }
  return {
    page,
    control,
    waitForControl,
    /** Uses a control as the chief does. If it refuses, the error has its own sentence. */
    async invoke(id: string, input?: unknown): Promise<void> {
      await waitForControl(id)
      await page.evaluate(([name, value]) => window.__tvkControls.get(name)?.invoke(value), [
        id,
        input,
      ] as const)
    },
    /** Clicks a control as a person does. */
    async click(id: string): Promise<void> {
      await waitForControl(id)
      await control(id).click()
    },
    async type(id: string, text: string): Promise<void> {
      await waitForControl(id)
      await control(id).fill(text)
    },
    /** Opens one of the main window's views. */
    show: (view: string): Promise<void> => drive(page).click(`app.play-click-3.${view}`),
    async read(id: string): Promise<unknown> {
      await waitForControl(id)
      return page.evaluate(name => window.__tvkControls.readState(name), id)
    },
    controls,
    /** Takes a picture and answers its path. If a size is given, the window gets that first. */
    async picture(name: string, size?: { width: number; height: number }): Promise<string> {
      if (size) await page.setViewportSize(size)
      const path = resolve('out/pictures', `${name.replaceAll(/[^\w-]+/g, '-')}.png`)
      mkdirSync(resolve('out/pictures'), { recursive: true })
      await page.screenshot({ path })
      return path
    },
  }
}
