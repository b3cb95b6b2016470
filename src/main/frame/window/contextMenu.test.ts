/*
 * Checks which entries a right click offers. Electron's menu is replaced by mocks, so none opens
 * and the template can be read from the recorded call. An emitted event plays the click.
 */
import { EventEmitter } from 'node:events'
import type { BrowserWindow, MenuItemConstructorOptions } from 'electron'
import { expect, test, vi } from 'vitest'
import { offerContextMenu } from './contextMenu.ts'

/**
 * Vitest moves vi.mock above the imports, so whatever its factory uses must be hoisted too.
 */
const { popup, build } = vi.hoisted(() => {
  const popup = vi.fn()
  return { popup, build: vi.fn((_template: readonly MenuItemConstructorOptions[]) => ({ popup })) }
})
vi.mock('electron', () => ({ Menu: { buildFromTemplate: build } }))
const replaceMisspelling = vi.fn()
const webContents = Object.assign(new EventEmitter(), { replaceMisspelling })
offerContextMenu({ webContents } as unknown as BrowserWindow)

/** The entries that a right click shows. */
function offered(params: object): readonly MenuItemConstructorOptions[] {
  // Otherwise the first recorded call would be the menu of an earlier click.
  build.mockClear()
  const nothing = { selectionText: '', misspelledWord: '', dictionarySuggestions: [], editFlags: {} }
  webContents.emit('context-menu', {}, { ...nothing, ...params })
  return build.mock.calls[0]?.[0] ?? []
}

test('fields and selected text have the usual menu, and nothing else has one', () => {
  expect(offered({})).toEqual([])
  expect(popup).not.toHaveBeenCalled()
  expect(offered({ selectionText: 'lamp' })).toEqual([{ role: 'copy' }])
  // Flags that are left out stay undefined, so the filter leaves only paste.
  const field = offered({ isEditable: true, editFlags: { canPaste: true } })
  expect(field.filter(({ enabled }) => enabled)).toEqual([{ role: 'paste', enabled: true }])

  const [first, second] = offered({
    isEditable: true,
    misspelledWord: 'lmap',
    dictionarySuggestions: ['lamp'],
  })
  expect([first?.label, second?.label]).toEqual(['lamp', 'Add to Dictionary'])
  first?.click?.({} as never, undefined, {} as never)
  expect(replaceMisspelling).toHaveBeenCalledWith('lamp')
})
