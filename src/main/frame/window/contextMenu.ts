/*
 * Builds a new menu for each right click from what was clicked: editing entries and spelling
 * suggestions in a field, or a copy entry for selected text. With neither, the list is empty and
 * no menu opens.
 */
import {
  type BrowserWindow,
  type ContextMenuParams,
  Menu,
  type MenuItemConstructorOptions,
  type WebContents,
} from 'electron'

/** Shows a menu on a right click, which Electron doesn't do by itself. */
export function offerContextMenu(window: BrowserWindow): void {
  const { webContents } = window
  webContents.on('context-menu', (_event, params) => {
    const entries = params.isEditable ? forField(params, webContents) : forText(params)
    if (entries.length > 0) Menu.buildFromTemplate(entries).popup({ window })
  })
}

/**
 * A selection of nothing but blanks counts as none.
 */
const forText = ({ selectionText }: ContextMenuParams): MenuItemConstructorOptions[] =>
  selectionText.trim() ? [{ role: 'copy' }] : []

function forField(
  { misspelledWord, dictionarySuggestions, editFlags }: ContextMenuParams,
  webContents: WebContents,
): MenuItemConstructorOptions[] {
  // Electron carries out entries with a role by itself, so these have no click handler, and the
  // flags decide which can be used.
  const { canCut, canCopy, canPaste, canSelectAll } = editFlags
  const learn = () => webContents.session.addWordToSpellCheckerDictionary(misspelledWord)
  return [
    ...dictionarySuggestions.map(word => ({
      label: word,
      click: () => webContents.replaceMisspelling(word),
    })),
    ...(misspelledWord ? [{ label: 'Add to Dictionary', click: learn }, { type: 'separator' } as const] : []),
    { role: 'cut', enabled: canCut },
    { role: 'copy', enabled: canCopy },
    { role: 'paste', enabled: canPaste },
    { type: 'separator' },
    { role: 'selectAll', enabled: canSelectAll },
  ]
}
