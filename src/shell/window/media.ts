/*
 * Asks the application once about all the wanted devices, then sets that one answer in the browser
 * for each of them.
 */
import { toPageAddress } from '../pages.ts'
import { mayUseMedia } from '../session.ts'
import type { Page } from './page.ts'
import type { MediaWanted } from './preload.ts'
import type { WebContents } from './web-contents.ts'

const devices = { audio: 'microphone', video: 'camera' } as const

/** Tells the browser whether the application lets a page use microphone and camera. */
export async function decideMedia(
  { browser }: Page,
  contents: WebContents,
  wanted: MediaWanted,
): Promise<void> {
  const types = (['audio', 'video'] as const).filter(type => wanted[type])
  const setting = (await mayUseMedia(contents, types)) ? 'granted' : 'denied'
  // The browser keeps permissions by origin, so this needs the address under which it knows the
  // page, not the one the application sees.
  const { origin } = new URL(toPageAddress(contents.getURL()))
  for (const type of types) {
    await browser.browser.send('Browser.setPermission', {
      permission: { name: devices[type] },
      setting,
      origin,
    })
  }
}
