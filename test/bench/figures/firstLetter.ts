import { appWithConversations } from '../conversation.ts'
import type { Figure } from '../figure.ts'

export default {
  name: 'First letter of a reply in the chat after the vendor’s first byte, against 50 ms',
  limit: 1,
  rounds: 15,
  async prepare() {
    const { main, vendor, end } = await appWithConversations(50)
    let begun = 0
    let round = 0
    vendor.always(() => {
      begun = performance.timeOrigin + performance.now()
      return { text: [`Letter-${round} `, ...Array(200).fill('more ')], rate: 1000 }
    })
    return {
      async ours() {
        round++
        const seen = main.page.evaluate(whenSeen, `Letter-${round}`)
        await main.type('chief.input', 'Hello')
        await main.page.keyboard.press('Enter')
        const time = (await seen) - begun
        await main.page.waitForFunction(() => !window.__tvkControls.has('chief.stop'))
        return time
      },
      bare: async () => 50,
      end,
    }
  },
} satisfies Figure

/** Runs in the page. A change is on the screen when the frame after it begins. */
async function whenSeen(text: string): Promise<number> {
  await new Promise<void>(resolve => {
    new MutationObserver((_, observer) => {
      if (!document.querySelector('main ol')?.textContent?.includes(text)) return
      observer.disconnect()
      resolve()
    }).observe(document.body, { childList: true, characterData: true, subtree: true })
  })
  return performance.timeOrigin + (await new Promise<number>(requestAnimationFrame))
}
