/*
 * Checks how loose names lead to bundle ids on macOS when only the open windows can help. Scripts
 * fail throughout, and the window list comes from `open`.
 */
import { expect, test, vi } from 'vitest'
import { resolveAppTarget } from './index.ts'

vi.mock(import('./osascript.ts'), async original => ({
  ...(await original()),
  // With this, neither Launch Services nor System Events yields an id, so plain names fall through
  // to the windows.
  runAppleScript: async () => ({ ok: false, isLate: false, number: -1728, said: '' }),
}))
const open = [
  { ownerName: 'Microsoft Excel', bundleId: 'com.microsoft.Excel', pid: 7, title: 'Costs' },
  { ownerName: 'Calendar.online', bundleId: 'online.calendar', pid: 5, title: 'Shifts' },
  { ownerName: 'Calendar', bundleId: 'com.apple.iCal', pid: 8, title: 'Calendar' },
  { ownerName: 'Adobe Photoshop 2026', bundleId: 'com.adobe.Photoshop', pid: 6, title: 'Lamp.psd' },
]
vi.mock(import('./mac/dispatch.ts'), async original => ({
  ...(await original()),
  // `open` is read at each call, so an application pushed later is seen.
  dWindows: async () =>
    open.map(each => ({ ...each, x: 0, y: 0, width: 900, height: 600, isOnscreen: true, layer: 0 })),
}))

test('on a Mac, an application is found by the name that people use', async () => {
  vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin')
  expect(await resolveAppTarget('Excel')).toMatchObject({ ok: true, bundleId: 'com.microsoft.Excel' })
  expect(await resolveAppTarget('Photoshop')).toMatchObject({ ok: true, bundleId: 'com.adobe.Photoshop' })
  // The exact name has to win, although "Calendar.online" stands earlier in the list.
  expect(await resolveAppTarget('Calendar')).toMatchObject({ ok: true, bundleId: 'com.apple.iCal' })
  expect(await resolveAppTarget('Word')).toMatchObject({ ok: false })
  // That is a page, and not the calendar of the Mac.
  expect(await resolveAppTarget('Google Calendar')).toMatchObject({ ok: false })

  expect(await resolveAppTarget('com.apple.Notes')).toMatchObject({ bundleId: 'com.apple.Notes' })
  // With no such window open yet, this answer is a guess from the shape of the text. Were it kept,
  // the loop below would get "zoom.us" back from the cache.
  await resolveAppTarget('zoom.us')
  open.push({ ownerName: 'zoom.us', bundleId: 'us.zoom.xos', pid: 9, title: 'Zoom Meeting' })
  for (const name of ['zoom.us', 'Zoom']) {
    expect(await resolveAppTarget(name)).toMatchObject({ ok: true, bundleId: 'us.zoom.xos' })
  }
})
