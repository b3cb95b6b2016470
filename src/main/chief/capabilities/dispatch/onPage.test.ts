/*
 * Checks that a conversation remembers the browser of its last approved step, and that another
 * conversation doesn't inherit it. The browser, the frontmost application and the platform are
 * replaced before the dispatcher is loaded.
 */
import '../../../frame/storage/testing.ts'
import { expect, test, vi } from 'vitest'
import { DEFAULT_WS_ID } from '../../../frame/storage/index.ts'

/** The browser that the user was last asked about, and all that was known of it beforehand. */
const hints: unknown[] = []
const page = { ok: true, browser: 'Safari', url: 'https://a.example/', title: 'Lamps' } as const
vi.mock(import('../../../services/browser/index.ts'), async original => ({
  ...(await original()),
  // Records what the dispatcher knew before asking.
  peekActivePageIdentity: async given => {
    hints.push(given)
    return page
  },
  readActivePage: async () => ({ ...page, text: 'Lamps cost 12.' }),
}))
vi.mock(import('../../../frame/desktopAccess/index.ts'), async original => {
  const control = await original()
  return {
    ...control,
    // Only the frontmost application is replaced. It is no browser, so it can't tell which one is
    // meant.
    getPlatformAdapter: () => ({
      ...control.getPlatformAdapter(),
      getFrontmost: async () => ({ appId: 'com.duvevov', appName: 'DuvevOV' }),
    }),
  }
})
vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin')
/**
 * Imported dynamically because a static import would be evaluated before the platform is replaced.
 */
const { dispatchDescriptor, executeApprovedDescriptor } = await import('./index.ts')

test('after an approved step, the next one of that conversation is in the same browser', async () => {
  const ask = (sessionId: string) =>
    dispatchDescriptor(
      'browser.readPage',
      {},
      { workspaceId: DEFAULT_WS_ID, chiefAgentId: '', sessionId, approved: false, triggeringMessage: '' },
    )
  const asked = await ask('a')
  // Narrows the type too, so that `token` can be read below.
  if (asked.status !== 'proposal') throw new Error(asked.message)
  expect(await executeApprovedDescriptor(asked.token)).toMatchObject({ status: 'done' })
  await ask('a')
  await ask('b')
  const frontmostBundleId = 'com.duvevov'
  // Three entries for three questions: carrying out the approved step adds none.
  expect(hints).toEqual([
    { frontmostBundleId, lastUsed: undefined },
    { frontmostBundleId, lastUsed: 'Safari' },
    { frontmostBundleId, lastUsed: undefined },
  ])
})
