import { expect, vi } from 'vitest'
import { talk } from './chief.ts'
import { signIn } from './signIn.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'

const { addresses, custom, ollama } = await startVendors()
const story = storyWith(() => ({ addresses }))

story('a model on this computer answers the chief as it is added', async ({ app }) => {
  const main = await app.window()
  await main.click('app.openSettings')
  await main.click('settings.add-provider-2')
  await main.control('settings.provider-vendor').selectOption('ollama')
  await main.click('settings.add-provider')
  await main.page.getByText('ONLINE').waitFor()
  await main.click('settings.close')

  await main.click('chief.set-up')
  await main.click('onboardingChief.handle-complete')
  ollama.next('Good morning. What shall we do first?')
  await main.type('chief.input', 'Good morning')
  await main.page.keyboard.press('Enter')
  await talk(main).getByText('What shall we do first?').waitFor()

  const { model, messages, options } = ollama.asked.findLast(({ body }) => body?.messages)?.body ?? {}
  expect(model).toBe('llama3.2:latest')
  const [instructions] = messages
  expect(instructions.content.length).toBeGreaterThan(10_000)
  // The model has room for all of the instructions and for its answer. A token has at least three and a half characters
  // on average.
  expect(options.num_ctx).toBeGreaterThan(instructions.content.length / 3.5 + options.num_predict)
})

story(
  'a server of one’s own on this computer is offered for a task, though it has no key',
  async ({ app }) => {
    const main = await app.window()
    const id = await main.page.evaluate(async baseUrl => {
      const own = {
        vendor: 'custom',
        name: 'My llama.cpp',
        type: 'local',
        defaultModel: 'custom-small',
      } as const
      await window.tavik.agents.create({ workspaceId: 'ws-default', name: 'Ana', icon: '', color: '#fff' })
      const { id } = await window.tavik.providers.add({ ...own, baseUrl, enabled: true }, '')
      location.reload()
      return id
    }, custom.baseUrl)
    await signIn(main)
    await main.show('telemetry')
    await vi.waitFor(() => main.invoke('app.dispatch-provider', id), 20_000)
  },
)

story(
  'minutes that a model in the cloud writes aren’t said to stay here, though Ollama offers it',
  async ({ app }) => {
    const main = await app.window()
    const writersOf = (...models: string[]) =>
      main.page.evaluate(async names => {
        const { meeting, providers } = window.tavik
        const common = { vendor: 'ollama', name: 'Ollama', type: 'local', enabled: true } as const
        const { id } =
          (await providers.list())[0] ?? (await providers.add({ ...common, defaultModel: '' }, ''))
        const writers: unknown[] = []
        for (const defaultModel of names) {
          await providers.update(id, { defaultModel })
          writers.push((await meeting.minutesWriter())?.isLocal)
        }
        return writers
      }, models)
    ollama.offer('gemma4:cloud', { id: 'my-own:latest', remote: true }, 'llama3.2:latest')
    expect(await writersOf('', 'llama3.2', 'gemma4:cloud', 'my-own')).toEqual([true, true, false, false])
  },
)
