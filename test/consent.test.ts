/*
 * Checks that a request which breaks off at the local provider goes on to the paid one only with
 * the user's consent. The same request is made twice, and the question is answered first with yes,
 * then with no.
 */
import { expect } from 'vitest'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'
import type { AppWindow } from './window.ts'

const vendors = await startVendors()
const story = storyWith(() => ({ addresses: vendors.addresses }))

const addProviders = ({ page }: AppWindow) =>
  page.evaluate(async () => {
    const { providers } = window.tavik
    const common = { defaultModel: '', enabled: true }
    await providers.add({ ...common, vendor: 'ollama', name: 'Ollama', type: 'local' }, '')
    await providers.add({ ...common, vendor: 'openai', name: 'OpenAI', type: 'cloud' }, 'key')
  })

const improve = ({ page }: AppWindow) => page.evaluate(() => window.tavik.ai.enhance('workStyle', 'calm', {}))

story(
  'a paid provider takes over from a local one that broke off only if the user agrees',
  async ({ app }) => {
    const main = await app.window()
    await addProviders(main)
    vendors.ollama.always({ text: 'Works cal', ending: 'break' })
    vendors.openai.always('Works calmly.')

    // Not awaited yet, because the request can't finish before the question is answered.
    const approved = improve(main)
    await main.waitForControl('consent.approve')
    await main.picture('consent', { width: 1280, height: 800 })
    await main.picture('consent-small', { width: 960, height: 600 })
    await main.click('consent.approve')
    expect(await approved).toEqual({ success: true, value: 'Works calmly.' })

    const declined = improve(main)
    await main.click('consent.decline')
    expect(await declined).toEqual({
      success: false,
      error: expect.stringMatching(/^Ollama stopped answering, and you did not agree to use OpenAI/),
    })
    // This one request is from the approved run. After the refusal, nothing more may have reached
    // OpenAI.
    expect(vendors.openai.asked).toHaveLength(1)
  },
)
