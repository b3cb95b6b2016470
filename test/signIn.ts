import type { AppWindow } from './window.ts'

/** The operator of every story that doesn't bring its own. */
export const OPERATOR = { username: 'rhea', password: 'a lamp on a string' }

/**
 * Goes through the sign-in as the operator does, and registers first in a new home folder. The first run is behind
 * them, unless the story wants to go through it.
 */
export async function signIn(main: AppWindow, { firstRun = false } = {}): Promise<void> {
  const seen = await main.page.waitForFunction(() =>
    [
      'authRing.register-operator',
      'authRing.authenticate',
      'onboarding.',
      'onboardingVoice.',
      'app.openSettings',
    ].find(id => window.__tvkControls?.list().some(control => control.id.startsWith(id))),
  )
  if (!firstRun) await main.page.evaluate(() => window.tavik.onboarding.complete())
  const { username, password } = OPERATOR
  switch (await seen.jsonValue()) {
    case 'authRing.register-operator':
      await main.type('authRing.username', username)
      await main.type('authRing.password-2', password)
      await main.type('authRing.confirm', password)
      await main.click('authRing.register-operator')
      break
    case 'authRing.authenticate':
      await main.type('authRing.operator', username)
      await main.type('authRing.password', password)
      await main.click('authRing.authenticate')
  }
  if (!firstRun) await main.waitForControl('app.openSettings')
}
