import { expect } from 'vitest'
import type { DispatchContext, DispatchOutcome } from '../src/main/chief/capabilities/index.ts'
import type { App } from './app.ts'
import type { AppWindow } from './window.ts'

export const action = (id: string, params = {}) =>
  `<capability_action>${JSON.stringify({ id, params })}</capability_action>`

/** Sets the chief up as a user would, and gives it a model. If another story has done that, nothing happens. */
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

/**
 * A button by the beginning of its control's id. The rest is something that the story doesn't know, such as a token.
 */
export const button = ({ page }: AppWindow, name: string) => page.locator(`[data-tvk-control^="${name}."]`)

/** What a turn of the chief passes on with an action. */
export const context: DispatchContext = {
  workspaceId: 'ws-default',
  chiefAgentId: '',
  sessionId: 'a-conversation',
  approved: false,
  triggeringMessage: '',
}

/** Carries out an action of the chief and approves it, as its user would. Answers the controls that were used. */
export async function act(app: App, id: string, params: object): Promise<string[]> {
  const call = (name: string, ...args: unknown[]) =>
    app.call('capabilities', name, ...args) as Promise<DispatchOutcome>
  const asked = await call('dispatchDescriptor', id, params, context)
  const outcome = asked.status === 'proposal' ? await call('executeApprovedDescriptor', asked.token) : asked
  expect(outcome, `${id}: ${JSON.stringify(outcome)}`).toMatchObject({ status: 'done' })
  const { flowRun } = (outcome as { result: { flowRun: { steps: { controlId: string }[] } } }).result
  return flowRun.steps.map(step => step.controlId)
}
