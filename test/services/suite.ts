/*
 * Signs in the way a user does: starts the connection in the page, catches the address that the
 * app opens in the browser, and fetches it.
 */
import { expect } from 'vitest'
import type { App } from '../app.ts'
import { CLIENT } from './accounts.ts'

/** Connects an account of a suite. The user agrees on the vendor's page. */
export async function signInAtSuite(app: App, suite: string): Promise<void> {
  const { page } = await app.window()
  const before = app.person.notices.length
  // Awaited only at the end, since the sign-in needs the address below to be fetched first.
  const signedIn = page.evaluate(
    ({ suite, id, secret }) => window.tavik.platforms.connectOAuth(suite, id, secret),
    { suite, ...CLIENT },
  )
  const opened = () =>
    app.person.notices.slice(before).find(({ kind }) => kind === 'shell.openExternal')?.details
  await expect.poll(opened).toBeDefined()
  await fetch((opened() as { url: string }).url)
  expect(await signedIn).toMatchObject({ success: true })
}
