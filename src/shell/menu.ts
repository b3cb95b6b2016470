import type { Menu as ElectronMenu } from 'electron'

/** Windows of a browser have no menu. They don't need one, since its keys work anyway. */
export const Menu: Pick<typeof ElectronMenu, 'setApplicationMenu' | 'buildFromTemplate'> = {
  setApplicationMenu() {},
  buildFromTemplate: template => ({ items: template }) as never,
}
