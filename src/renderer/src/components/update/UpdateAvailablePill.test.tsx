/*
 * Plays the updater's part: it keeps the callbacks that the news provider registers, calls them
 * with made-up payloads, and checks the pill through the page and the registered controls. The one
 * test walks in order through offer, failed download, second try and readiness, so each step
 * builds on the state before it.
 */
import { act } from 'react'
import { beforeEach, expect, test, vi } from 'vitest'
import { getControl } from '../../../shared/index.ts'
import { render } from '../../../shared/testing.tsx'
import { UpdateAvailablePill } from './UpdateAvailablePill.tsx'
import { UpdateNews } from './UpdateNews.tsx'

const download = vi.fn()
/**
 * Holds the latest callback for each event name, so a push reaches the provider that was mounted
 * last.
 */
const push: Record<string, (payload: object) => void> = {}
const subscribe = (name: string) => (callback: (payload: object) => void) => {
  push[name] = callback
  return () => {}
}

beforeEach(() => {
  const update = { onAvailable: subscribe('available'), onReady: subscribe('ready'), download }
  vi.stubGlobal('tavik', { update })
})

const pushed = (name: string, payload: object) => act(async () => push[name]?.(payload))
/**
 * An unknown id clicks nothing and doesn't throw; only the checks that follow would notice.
 */
const press = (id: string) => act(async () => (getControl(id)?.getEl() as HTMLElement | null)?.click())
const state = (id: string) => getControl(id)?.readState()

test('offers the newest version, and the download again after it failed, until the update is ready', async () => {
  const { page } = await render(
    <UpdateNews>
      <UpdateAvailablePill color="cyan" />
    </UpdateNews>,
  )
  expect(page.textContent).toBe('')
  await pushed('available', { version: '1.0.0', sizeBytes: null, sizeLabel: 'unknown size' })
  await pushed('available', { version: '1.0.1', sizeBytes: 8e7, sizeLabel: '76 MB' })
  expect(state('app.update-available')).toMatchObject({ text: '↑ 1.0.1 AVAILABLE' })

  await press('app.update-available')
  // The answer has no error text, so the pill's own words are expected below.
  download.mockResolvedValueOnce({ ok: false })
  await press('app.update-download')
  expect(page.textContent).toContain('Download failed')
  expect(state('app.update-download')).toMatchObject({ enabled: true, text: 'Download' })

  download.mockResolvedValueOnce({ ok: true })
  await press('app.update-download')
  expect(page.textContent).not.toContain('Download failed')
  expect(state('app.update-download')).toMatchObject({ enabled: false, text: 'Downloading…' })

  // The offer goes away although its download still counted as running.
  await pushed('ready', { version: '1.0.1' })
  expect(page.textContent).toBe('')
})
