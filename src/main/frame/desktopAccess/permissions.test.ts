/*
 * Checks the order in which macOS is asked for a permission and its settings are opened, and that
 * refusals ask as well. The replaced Electron calls note their use in `done`.
 */
import { desktopCapturer, shell, systemPreferences } from 'electron'
import { expect, test, vi } from 'vitest'
import { openPermissionSettings } from '../../records/governance/index.ts'
import { getPlatformAdapter, takePicture } from './index.ts'

vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin')

test('macOS is asked before anybody looks for the application in its lists, under the name that it has there', async () => {
  const done: string[] = []
  vi.spyOn(systemPreferences, 'getMediaAccessStatus').mockReturnValue('denied')
  vi.spyOn(systemPreferences, 'isTrustedAccessibilityClient').mockImplementation(mayAsk => {
    // Only a call that may ask the user is noted; `missingAccess` first makes a silent one.
    if (mayAsk) done.push('accessibility')
    return false
  })
  vi.spyOn(desktopCapturer, 'getSources').mockImplementation(async () => {
    done.push('screen')
    throw 'Failed to get sources.'
  })
  vi.spyOn(shell, 'openExternal').mockImplementation(async address => {
    done.push(address.replace(/.*\?/, ''))
  })
  await openPermissionSettings('screen')
  await openPermissionSettings('accessibility')
  expect(done).toEqual(['screen', 'Privacy_ScreenCapture', 'accessibility', 'Privacy_Accessibility'])

  // The same array is emptied, since the replaced functions keep pushing into it. The refusals
  // below ask, but open no settings.
  done.length = 0
  await expect(takePicture()).rejects.toThrow('allow “Electron” or your terminal under System Settings')
  await expect(getPlatformAdapter().startDispatcher()).rejects.toThrow('→ Accessibility')
  expect(done).toEqual(['screen', 'accessibility'])
})
