import { addConversation, addMessages, appWithConversations } from '../conversation.ts'
import type { Figure } from '../figure.ts'

const LINES = 2000
/** How many messages the page reads at a time. */
const STEP = 40
const SECONDS = 3

export default {
  name: "A frame of the cockpit's orb under 2,000 lines while a reply is written and spoken, against the orb alone",
  // This means that at least 0.9 times as many frames are drawn.
  limit: 1 / 0.9,
  rounds: 5,
  async prepare() {
    const { app, main, vendor, end } = await appWithConversations()
    // The main window shows another conversation, so it doesn't draw this reply as well. If it reported that one later,
    // the cockpit would follow it.
    await main.page.evaluate(async () => {
      while (!(await window.tavik.overlay.getConsoleInfo()).sessionId)
        await new Promise(requestAnimationFrame)
    })
    addConversation(app.home, STEP)
    const conversation = `c-${STEP}`
    await main.page.evaluate(id => window.tavik.voice.activeSession(id), conversation)
    await main.page.evaluate(() => window.tavik.overlay.toggleCockpit())
    const { page } = await app.window('cockpit/index')
    // With less motion, which is what stories use, the orb stands still.
    await page.emulateMedia({ reducedMotion: 'no-preference' })
    const lines = page.getByLabel('Transcript', { exact: true }).getByRole('listitem')
    await lines.first().waitFor()
    for (let line = STEP; line < LINES; line += STEP) {
      addMessages(app.home, conversation, line + 1, line + STEP)
      // Declining a question that doesn't exist makes the page read the new messages.
      await main.page.evaluate(id => window.tavik.chief.declineCapability('none', id), conversation)
      await page.getByText(`Message ${line + STEP}`).waitFor({ state: 'attached' })
    }
    await page.evaluate(countFrames)
    return {
      async ours() {
        vendor.next({ text: 'word '.repeat(100 * (SECONDS + 2)), rate: 100 })
        const reply = main.page.evaluate(id => window.tavik.chief.chat(id, 'Go on'), conversation)
        await page.locator('[data-live]').first().waitFor({ state: 'attached' })
        const time = await page.evaluate(frameTime, { seconds: SECONDS, isHeard: true })
        await reply
        return time
      },
      async bare() {
        await page.evaluate(() => window.tavik.overlay.requestResize('full'))
        return page.evaluate(frameTime, { seconds: SECONDS, isHeard: false })
      },
      end,
    }
  },
} satisfies Figure

/** Runs in the page. Counts the frames of the orb, since nothing else there is drawn on a canvas. */
function countFrames(): void {
  const { prototype } = CanvasRenderingContext2D
  const { clearRect } = prototype
  window.drawnFrames = 0
  prototype.clearRect = function (...area) {
    window.drawnFrames++
    clearRect.apply(this, area)
  }
}

/**
 * Runs in the page. Measures the milliseconds between two frames, in the best of several half seconds. In the others,
 * other programs may have used the processor.
 */
async function frameTime({ seconds, isHeard }: { seconds: number; isHeard: boolean }): Promise<number> {
  const pass = (time: number) => new Promise(resolve => setTimeout(resolve, time))
  const bands = () => Array.from({ length: 18 }, Math.random)
  const speak = () => window.tavik.voice.micLevels({ active: true, bands: bands(), freqHz: 300, gainDb: -20 })
  const left = document.querySelector('aside')
  if (left) left.style.contentVisibility = isHeard ? 'visible' : 'hidden'
  const speaking = isHeard ? setInterval(speak, 100) : undefined
  await pass(500)
  const times: number[] = []
  while (times.length < 2 * seconds) {
    const [begin, before] = [performance.now(), window.drawnFrames]
    await pass(500)
    times.push((performance.now() - begin) / (window.drawnFrames - before))
  }
  clearInterval(speaking)
  return Math.min(...times)
}

declare global {
  interface Window {
    drawnFrames: number
  }
}
