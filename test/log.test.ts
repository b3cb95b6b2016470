import { expect } from 'vitest'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'

const vendors = await startVendors()
const story = storyWith(() => ({ addresses: vendors.addresses }))

story('the log tells where an error began, and no key', async ({ app }) => {
  const key = 'my own words as a key'
  vendors.openai.on('/models', () =>
    Response.json(
      { error: { message: `Unknown key: ${key}.` } },
      { status: 401, headers: { 'x-request-id': 'req_7' } },
    ),
  )
  const { page } = await app.window()
  const [inStore, refused] = await page.evaluate(async apiKey => {
    const { projects, providers } = window.tavik
    const config = { vendor: 'openai', name: 'Mine', type: 'cloud', defaultModel: '', enabled: true } as const
    const { id } = await providers.add(config, apiKey)
    setTimeout(() => window.__tvkPlayer.run({ id: 'broken' } as never))
    return [await projects.create({ name: 'Mine', clientId: 'nobody' }), await providers.test(id)]
  }, key)

  expect(inStore).toMatchObject({
    error: expect.stringMatching(/^DuvevOV could not do this \(projects: create\)/),
  })
  expect(refused).toMatchObject({ available: false, error: expect.stringContaining('Unknown key: ….') })
  await expect.poll(app.home.log).toMatch(/TypeError: .* \(src\/renderer\/\S+runFlow\.ts:\d+\)/)
  const log = app.home.log()
  expect(log).toMatch(
    /\[Failed\] projects:create: .*FOREIGN KEY[^[]*src\/main\/records\/organisation\/projects\.ts:\d+/,
  )
  expect(log).toMatch(/\[Failed\] test of OpenAI: OpenAI: 401 Unknown key: … \(request req_7\)\n/)
  expect(log + app.output()).not.toContain(key)
})
