import { appWithConversations } from '../conversation.ts'
import type { Figure } from '../figure.ts'

export default {
  name: 'Opening a conversation of 5,000 messages, against one of 50',
  limit: 1.3,
  rounds: 15,
  async prepare() {
    const { main, end } = await appWithConversations(5000, 50)
    await main.waitForControl('chief.tab.t0')
    const open = (length: number) => () => main.page.evaluate(timeToOpen, length)
    return { ours: open(5000), bare: open(50), end }
  },
} satisfies Figure

/**
 * Runs in the page. Measures the time from the press in the list until the last message is drawn, and closes the tab
 * again.
 */
async function timeToOpen(length: number): Promise<number> {
  const control = async (id: string) => {
    while (!window.__tvkControls.has(id)) await new Promise(requestAnimationFrame)
    return window.__tvkControls.get(id)
  }
  const isShown = () =>
    [...document.querySelectorAll('main ol')].some(
      list => list.checkVisibility() && list.textContent?.includes(`Message ${length}`),
    )
  await (await control('chief.new-conversation'))?.invoke()
  await (await control('chief.conversations'))?.invoke()
  const row = await control(`conversationLog.ctrl-2.c-${length}`)
  await new Promise(resolve => setTimeout(resolve, 100))

  const begin = performance.now()
  await row?.invoke()
  while (!isShown()) await new Promise(resolve => setTimeout(resolve))
  const painted = await new Promise<number>(requestAnimationFrame)
  const time = Math.max(painted, performance.now()) - begin
  const tab = document.querySelector('[role="tab"][aria-selected="true"]')?.getAttribute('data-tvk-control')
  await (await control(`${tab?.replace('chief.tab.', 'chief.tab.close.')}`))?.invoke()
  return time
}
