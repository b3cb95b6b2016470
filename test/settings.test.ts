/*
 * Drives the settings as a user would, through the controls of the app's window, and compares what
 * is shown with what the app has stored. The vendors are local servers, started once for all the
 * stories here, so the keys they accept and the requests they have recorded carry over. Within a
 * story the steps build on each other: ids read early on name the controls that later steps press.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { expect } from 'vitest'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'
import type { AppWindow } from './window.ts'

const vendors = await startVendors()
const story = storyWith(() => ({ addresses: vendors.addresses }))

/**
 * Asks the app for its stored providers, while `shownOrder` reads the titles in the list.
 * Comparing both shows whether a new order was also saved.
 */
const listProviders = ({ page }: AppWindow) => page.evaluate(() => window.tavik.providers.list())
const shownOrder = ({ page }: AppWindow) => page.locator('li[draggable] .title').allTextContents()
const openSettings = (main: AppWindow) => main.click('app.openSettings')

story('providers are connected, tested and put in order in the settings', async ({ app }) => {
  vendors.openai.accept('sk-right')
  vendors.custom.accept('sk-own')
  const main = await app.window()
  await openSettings(main)

  async function add(vendor: string, key: string, address?: string) {
    await main.click('settings.add-provider-2')
    await main.control('settings.provider-vendor').selectOption(vendor)
    if (address !== undefined) await main.type('settings.base-address', address)
    await main.type('settings.api-key', key)
    await main.page.keyboard.press('Enter')
  }
  // The server accepts only the keys given above, so this provider is stored with a key that is
  // refused, which the story needs later. The next one needs no key at all.
  await add('openai', 'sk-wrong')
  await add('ollama', '')
  // The empty address keeps the form open with a message. The address typed after it is
  // well-formed, but normally nothing listens on port 1, so the provider is added and then shown
  // as unreachable.
  await add('custom', 'sk-own', '')
  await main.page.getByText('Enter the base address of the provider').waitFor()
  await main.type('settings.base-address', 'http://127.0.0.1:1/v1')
  await main.click('settings.add-provider')
  await main.waitForControl('settings.add-provider-2')
  await expect.poll(() => shownOrder(main)).toEqual(['OpenAI', 'Ollama (local)', 'Custom Provider'])

  // The ids come in the order in which the providers were added, the same that the list has just
  // shown.
  const [openai, ollama, custom] = (await listProviders(main)).map(({ id }) => id)
  await main.page.getByText(/OpenAI refused the key/).waitFor()
  await main.page.getByText(/Custom Provider at .* can't be reached/).waitFor()
  await main.click(`settings.edit-provider.${custom}`)
  await main.type(`settings.new-address.${custom}`, vendors.custom.baseUrl)
  await main.page.keyboard.press('Enter')
  await main.page.getByText(/can't be reached/).waitFor({ state: 'detached' })
  await main.page.getByText('ONLINE').first().waitFor()
  // The edit changed only the address, so the stored key must have been sent along to the new one.
  await expect.poll(() => vendors.custom.asked.at(-1)?.headers.authorization).toBe('Bearer sk-own')

  // Escape only closes the form, and what was entered is kept.
  await main.click('settings.add-provider-2')
  // The key is right this time, so only the misspelt model can hold the form open.
  await main.type('settings.default-model', 'gpt-4oo')
  await main.type('settings.api-key', 'sk-right')
  await main.page.keyboard.press('Enter')
  await main.page.getByText('OpenAI has no model named gpt-4oo').waitFor()
  await main.page.keyboard.press('Escape')
  await main.click('settings.add-provider-2')
  expect(await main.read('settings.default-model')).toBe('gpt-4oo')
  await main.click('settings.cancel-4')

  // What a silent server is still trying isn't kept, and leaves the next form alone.
  const { promise: silence, resolve: end } = Promise.withResolvers<Response>()
  // The request stays open until `end` is called, so the form can be cancelled while its test is
  // still running.
  vendors.qwen.on('/models', () => silence)
  await main.click('settings.add-provider-2')
  await main.control('settings.provider-vendor').selectOption('custom')
  await main.type('settings.base-address', vendors.qwen.baseUrl)
  await main.type('settings.default-model', 'big')
  await main.type('settings.api-key', 'sk-cancelled')
  await main.page.keyboard.press('Enter')
  // Cancelling before the request has arrived would prove nothing about a test under way.
  await expect.poll(() => vendors.qwen.asked.length).toBeGreaterThan(0)
  await main.click('settings.cancel-4')
  await main.click('settings.add-provider-2')
  await main.type('settings.api-key', 'sk-next')
  // The late answer contains the model that was entered, so the cancelled attempt would now
  // succeed. If it were still followed up, it would add a fourth provider or clear the new form.
  end(Response.json({ data: [{ id: 'big' }] }))
  // That something doesn't happen can't be polled for, so the late answer gets half a second to
  // show an effect.
  await sleep(500)
  expect(await main.read('settings.api-key')).not.toBe('')
  expect(await listProviders(main)).toHaveLength(3)
  await main.click('settings.cancel-4')

  // The error message is still there after a look at another tab. It disappears with the right key.
  await main.click('settings.sound')
  await main.click('settings.providers')
  await main.click(`settings.edit-provider.${openai}`)
  await main.type(`settings.new-key.${openai}`, 'sk-right')
  await main.type(`settings.new-model.${openai}`, 'gpt-6-luna')
  await main.click(`settings.save-edit.${openai}`)
  await main.page.getByText(/refused the key/).waitFor({ state: 'detached' })
  await main.page.getByText('openai · gpt-6-luna').waitFor()

  // Dropping the third row on the first puts it at the top, and the other two move down by one.
  await main.control(`settings.on-test.${custom}`).dragTo(main.control(`settings.on-test.${openai}`))
  const dragged = ['Custom Provider', 'OpenAI', 'Ollama (local)']
  await expect.poll(() => shownOrder(main)).toEqual(dragged)
  // Ollama climbs from the third place to the first. The second key press works only if the focus
  // stays on the handle while its row moves.
  await main.control(`settings.move.${ollama}`).focus()
  await main.page.keyboard.press('ArrowUp')
  await main.page.keyboard.press('ArrowUp')
  const moved = ['Ollama (local)', 'Custom Provider', 'OpenAI']
  await expect.poll(() => shownOrder(main)).toEqual(moved)
  // Opening the settings anew shows that the order doesn't merely live in the list on the screen.
  await main.click('settings.close')
  await openSettings(main)
  expect(await shownOrder(main)).toEqual(moved)
  expect((await listProviders(main)).map(({ name }) => name)).toEqual(moved)

  await main.click(`settings.remove-4.${openai}`)
  await main.page.getByText('Its key is deleted').waitFor()
  await main.picture('remove-provider')
  await main.click(`settings.remove-4.${openai}.confirm`)
  await expect.poll(() => shownOrder(main)).toEqual(moved.slice(0, 2))
  await main.click('settings.add-provider-2')
  await main.control('settings.provider-vendor').click()
  await main.picture('vendors-list')
  await main.page.keyboard.press('Escape')
  await main.click('settings.close')
})

story('agents are hired, edited, read and let go in the settings', async ({ app }) => {
  const main = await app.window()
  const names = () => main.page.locator('[role=tabpanel] li .title').allTextContents()
  async function hire(name: string, jobTitle: string) {
    await main.invoke('settings.agents.newAgent')
    await main.type('wizard.agent.name', name)
    await main.page.keyboard.press('Enter')
    await main.type('wizard.agent.jobTitle', jobTitle)
    // Enter has left the first step, so four clicks lead from the second step to the last. The
    // edit further down starts on the first step and needs five.
    for (let step = 2; step < 6; step++) await main.click('wizard.agent.next')
    await main.click('wizard.agent.save')
  }
  await main.click('app.spawn')
  await hire('Mira', 'Research Analyst')
  await expect.poll(names).toEqual(['Mira'])
  await hire('Otto', 'Copywriter')
  await expect.poll(names).toEqual(['Mira', 'Otto'])

  // The workspace also lists agents with privileged roles, which this tab doesn't show. Without
  // the filter, the first two ids could belong to them.
  const [mira, otto] = await main.page.evaluate(async () =>
    (await window.tavik.agents.list('ws-default')).filter(a => !a.privilegedRoles.length).map(a => a.id),
  )
  await main.click(`settings.edit.${mira}`)
  await main.type('wizard.agent.name', 'Mira Vale')
  for (let step = 1; step < 6; step++) await main.click('wizard.agent.next')
  await main.click('wizard.agent.save')
  await expect.poll(names).toEqual(['Mira Vale', 'Otto'])

  // What the user has typed isn't lost, neither by Escape nor because of the chief.
  await main.click(`settings.edit.${otto}`)
  await main.type('wizard.agent.name', 'Otto Brand')
  // The chief asks for a new form while Otto's has unsaved input, and is refused instead of
  // replacing it.
  await expect(main.invoke('settings.agents.newAgent')).rejects.toThrow('still filling in an agent')
  // A click beside the form asks whether to discard the input, just as Escape does below.
  // Cancelling returns to the form with the new name still in it.
  await main.page.mouse.click(5, 300)
  await main.click('settings.discard-agent.cancel')
  expect(await main.read('wizard.agent.name')).toBe('Otto Brand')
  await main.page.keyboard.press('Escape')
  await main.click('settings.discard-agent.confirm')
  await main.control('wizard.agent.name').waitFor({ state: 'detached' })
  expect(await names()).toEqual(['Mira Vale', 'Otto'])

  await main.click(`settings.files.${mira}`)
  await main.waitForControl('settings.agent-file-content')
  // When the chief presses this button it wants the files to be open, so it must not close them.
  await main.invoke(`settings.files.${mira}`)
  await main.waitForControl('settings.agent-file-content')
  await main.click(`settings.files.${mira}`)
  await main.control('settings.agent-file-content').waitFor({ state: 'detached' })

  await main.click(`settings.delete.${otto}`)
  await main.page.getByText('Otto can’t be brought back').waitFor()
  await main.picture('delete-agent')
  // Escape answers the question with no, so Otto must still be there. Only the second round
  // confirms.
  await main.page.keyboard.press('Escape')
  expect(await names()).toEqual(['Mira Vale', 'Otto'])
  await main.click(`settings.delete.${otto}`)
  await main.click(`settings.delete.${otto}.confirm`)
  await expect.poll(names).toEqual(['Mira Vale'])
  await main.invoke('settings.close')
  await main.control('settings.close').waitFor({ state: 'detached' })
})

story('whoever has declined the keychain reads how macOS asks again', async ({ start }) => {
  const app = await start({ platform: 'darwin', addresses: vendors.addresses })
  const main = await app.window()
  // Has to come before the key is entered, since storing the key is what needs the keychain.
  app.person.act('safeStorage.decline')
  await openSettings(main)
  await main.click('settings.add-provider-2')
  await main.control('settings.provider-vendor').selectOption('openai')
  await main.type('settings.api-key', 'sk-right')
  await main.page.keyboard.press('Enter')
  await main.page.getByText('choose “Always Allow”').waitFor()
  await main.picture('keychain-declined')
})
