import type { Browser } from 'playwright-core'

/** Evaluates an expression in the orb's page. In a browser that page has no window, so the driver doesn't list it. */
export async function evaluateInOrb(browser: Browser, expression: string): Promise<unknown> {
  const session = await browser.newBrowserCDPSession()
  const { targetInfos } = await session.send('Target.getTargets', { filter: [{}] })
  const target = targetInfos.find(({ url }) => url.includes('/overlay/'))
  if (!target) throw new Error(`There is no orb among ${targetInfos.map(({ url }) => url).join(', ')}`)
  const { sessionId } = await session.send('Target.attachToTarget', { targetId: target.targetId })

  const answered = new Promise<string>(resolve =>
    session.on('Target.receivedMessageFromTarget', ({ message }) => resolve(message)),
  )
  const params = { expression, awaitPromise: true, returnByValue: true }
  const message = JSON.stringify({ id: 1, method: 'Runtime.evaluate', params })
  await session.send('Target.sendMessageToTarget', { sessionId, message })
  const { result } = JSON.parse(await answered)
  await session.detach()
  return result.result.value
}
