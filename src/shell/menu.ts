import type { Menu as ElectronMenu } from 'electron'

/** The windows of a browser have no menu, and need none for its keys. */
export const Menu: Pick<typeof ElectronMenu, 'setApplicationMenu' | 'buildFromTemplate'> = {
  setApplicationMenu() {},
  buildFromTemplate: template => ({ items: template }) as never,
}
