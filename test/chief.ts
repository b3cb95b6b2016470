import type { AppWindow } from './window.ts'

export const action = (id: string, params = {}) =>
  `<capability_action>${JSON.stringify({ id, params })}</capability_action>`

/** Sets the chief up as its user does, and gives it a model, unless another story has done so. */
export async function meetKaelo(main: AppWindow): Promise<void> {
  if (await main.page.evaluate(async () => (await window.tavik.chief.getConfig()).agentId)) return
  await main.click('chief.set-up')
  await main.click('onboardingChief.handle-complete')
  await main.page.getByText('Ask Kaelo anything').waitFor()
  await main.page.evaluate(async () => {
    window.__tvkPlayer.setReducedMotion(true)
    await window.tavik.providers.add(
      { vendor: 'ollama', name: 'Ollama', type: 'local', defaultModel: '', enabled: true },
      '',
    )
  })
}

export async function say(main: AppWindow, text: string): Promise<void> {
  await main.type('chief.input', text)
  await main.page.keyboard.press('Enter')
}

export const talk = ({ page }: AppWindow) => page.locator('main ol:visible')

/** A button whose control ends in something that the story doesn't know, such as a token. */
export const button = ({ page }: AppWindow, name: string) => page.locator(`[data-tvk-control^="${name}."]`)
