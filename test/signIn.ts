import type { AppWindow } from './window.ts'

/** The operator in all stories that don't have their own. */
export const OPERATOR = { username: 'rhea', password: 'a lamp on a string' }

/**
 * Signs the operator in. In a new home folder, it registers them first, and skips the first run unless the story wants
 * to go through it.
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
