import type { Page } from 'playwright-core'
import { appWithManySteps } from '../canvas.ts'
import type { Figure } from '../figure.ts'

const PASSES = 5
const MOVES = 20

export default {
  name: 'Slowest frame while one of 200 steps is dragged, against the bare graph library',
  limit: 1.5,
  rounds: 5,
  async prepare() {
    const { page, large, small, main, end } = await appWithManySteps()
    const workOf = await workMeter(page)
    const drag = async (within: string) => {
      await page.waitForFunction(
        place => document.querySelectorAll(`${place} .react-flow__edge`).length >= 200,
        within,
      )
      await page.waitForTimeout(300)
      const node = page.locator(`${within} .react-flow__node`).nth(95)
      const passes: number[][] = []
      for (let pass = 0; pass < PASSES; pass++) {
        // Measured again each time. The node may have moved a little, and a press beside it would move the whole
        // canvas.
        const place = await node.boundingBox()
        if (!place) throw new Error('There is no node to drag.')
        const [x, y] = [place.x + place.width / 2, place.y + place.height / 2]
        await page.mouse.move(x, y)
        await page.mouse.down()
        const frames: number[] = []
        for (let move = 1; move <= MOVES; move++) {
          const by = 4 * Math.min(move, MOVES - move)
          frames.push(await workOf(() => page.mouse.move(x + by, y + by)))
          if (move === MOVES / 2 && (await node.boundingBox())?.x === place.x)
            throw new Error('It does not move.')
        }
        frames.push(await workOf(() => page.mouse.up()))
        passes.push(frames)
      }
      // For each frame, the middle value of all passes, since single ones can be disturbed.
      const usual = (passes[0] ?? []).map((_, frame) => middle(passes.map(frames => frames[frame] ?? 0)))
      return Math.max(...usual)
    }
    return {
      async ours() {
        await main.click(`workflows.selected.${large}`)
        const time = await drag('section')
        await main.click(`workflows.selected.${small}`)
        return time
      },
      async bare() {
        const close = await page.evaluateHandle(() => window.bareGraph.openBareGraph())
        const time = await drag('#bare-graph')
        await close.evaluate(take => take())
        return time
      },
      end,
    }
  },
} satisfies Figure

const middle = (values: number[]) => values.toSorted((a, b) => a - b)[values.length >> 1] ?? 0

/**
 * Measures how long the page works on something until the next frame. The time between frames would say less: they come
 * at fixed times, and other programs also use the processor.
 */
async function workMeter(page: Page) {
  const session = await page.context().newCDPSession(page)
  await session.send('Performance.enable', { timeDomain: 'threadTicks' })
  const worked = async () => {
    const { metrics } = await session.send('Performance.getMetrics')
    return 1000 * (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? 0)
  }
  return async (act: () => Promise<void>) => {
    const before = await worked()
    await act()
    await page.evaluate(() => new Promise(drawn => requestAnimationFrame(() => setTimeout(drawn))))
    return (await worked()) - before
  }
}
