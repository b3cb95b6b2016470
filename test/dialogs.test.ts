/*
 * Checks the file, message and error dialogs as windows that a user handles with keys and mouse.
 * One application and one folder of files serve all the tests here: `shown` calls Electron's
 * dialog function inside that application, hands the dialog's page to the test and returns what
 * the call resolved to. Since they share this state, the tests depend on their order, and the last
 * one ends the application.
 */
import { existsSync } from 'node:fs'
import type { MessageBoxOptions, OpenDialogOptions, SaveDialogOptions } from 'electron'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Fixture, startFixture } from './fixture.ts'
import { emptyHome } from './home.ts'

const home = emptyHome()
let app: Fixture
beforeAll(async () => {
  // The names cover a capital extension, a file that the filter leaves out and a hidden one. The
  // folder that is really called `~` shows whether a path is wrongly expanded to the user's home.
  for (const name of ['trip/a.png', 'trip/b.PNG', 'trip/notes.txt', 'trip/.secret.png', '~/old.txt'])
    home.write(`files/${name}`, '')
  app = await startFixture(home)
})
afterAll(async () => {
  // `app` is undefined if the start failed, and the home still has to be removed then.
  await app?.kill()
  home.remove()
})

const files = home.inside('files')

/** Shows a dialog of the page's window, in which the test then does something. Answers what the application gets. */
async function shown(
  name: 'showMessageBox' | 'showOpenDialog' | 'showSaveDialog',
  options: MessageBoxOptions | OpenDialogOptions | SaveDialogOptions,
  act: (dialog: Page) => Promise<unknown>,
): Promise<unknown> {
  app.person.see(`dialog.${name}`)
  // Not awaited here, because it resolves only when the dialog is answered. The function runs
  // inside the application, so the name and the options are passed along as arguments.
  const answer = app.run(
    ({ dialog }, window, name, options) =>
      (dialog[name] as (...call: unknown[]) => Promise<unknown>)(window, options),
    name,
    options,
  )
  const dialog = await app.dialog()
  try {
    await act(dialog)
  } catch (error) {
    // A dialog left open would keep the window blocked for the tests that follow. The original
    // error is thrown on.
    await dialog.close()
    throw error
  }
  return answer
}

/** Presses keys. The dialog may close before the last one is released. */
async function press(dialog: Page, ...keys: string[]): Promise<void> {
  for (const key of keys) await dialog.keyboard.press(key).catch(() => {})
}

/** Presses keys after a look at the message. Nobody can have read it sooner. */
async function answer(dialog: Page, ...keys: string[]): Promise<void> {
  await dialog.clock.install()
  await dialog.clock.fastForward(10_000)
  await press(dialog, ...keys)
}

const entries = (dialog: Page) => dialog.getByRole('option').locator('span').allTextContents()

test('files are found and chosen with keys alone', async () => {
  const filters = [{ name: 'Pictures', extensions: ['png'] }]
  const properties: OpenDialogOptions['properties'] = ['openFile', 'multiSelections']
  const answer = await shown('showOpenDialog', { defaultPath: files, filters, properties }, async dialog => {
    await press(dialog, 't', 'Enter')
    // `notes.txt` doesn't fit the filter and `.secret.png` is hidden, while `b.PNG` fits in spite
    // of its capitals.
    await expect.poll(() => entries(dialog)).toEqual(['a.png', 'b.PNG'])
    await press(dialog, 'ArrowDown', 'Shift+ArrowDown', 'Enter')
  })
  expect(answer).toEqual({ canceled: false, filePaths: [`${files}/trip/a.png`, `${files}/trip/b.PNG`] })
})

test('a folder is made and chosen with the mouse, after what can’t be done was explained', async () => {
  const properties: OpenDialogOptions['properties'] = ['openDirectory']
  const answer = await shown('showOpenDialog', { defaultPath: files, properties }, async dialog => {
    const make = async (name: string) => {
      await dialog.getByRole('button', { name: 'New folder' }).click()
      await dialog.keyboard.type(name)
      await dialog.getByRole('button', { name: 'Create' }).click()
    }
    await make('trip')
    await dialog.getByText('“trip” can’t be created here: there is something of this name.').waitFor()
    await dialog.getByText('~', { exact: true }).dblclick()
    // `old.txt` is in this folder, but a dialog that chooses folders doesn't list it.
    await dialog.getByText('No folders in here.').waitFor()
    await make('new')
    // A folder that was just made is entered at once, so that “Choose” takes the new one and not
    // its parent.
    await expect.poll(() => dialog.getByLabel('Folder', { exact: true }).inputValue()).toBe(`${files}/~/new`)
    await dialog.getByRole('button', { name: 'Choose' }).click()
  })
  expect(answer).toEqual({ canceled: false, filePaths: [`${files}/~/new`] })
  expect(existsSync(`${files}/~/new`)).toBe(true)
})

test('nothing is replaced without a yes, and a name gets its extension', async () => {
  const filters = [{ name: 'Text', extensions: ['txt'] }]
  const answer = await shown(
    'showSaveDialog',
    { defaultPath: `${files}/trip/notes`, filters },
    async dialog => {
      const question = dialog.getByText('“notes.txt” is there already.')
      // The name `notes` first gets its extension from the filter and is then compared with what
      // is there. Compared as typed, it would match no file, and `notes.txt` would be replaced
      // without a question.
      await press(dialog, 'Enter')
      await question.waitFor()
      // Escape closes the question, but not the dialog around it.
      await press(dialog, 'Escape')
      await question.waitFor({ state: 'detached' })
      await dialog.getByLabel('Name').fill('new')
      await press(dialog, 'Enter')
    },
  )
  expect(answer).toEqual({ canceled: false, filePath: `${files}/trip/new.txt` })
})

const buttons = ['Delete', 'Keep', 'Cancel']
// The response is the position of the button: 0 for Delete, 1 for Keep, 2 for Cancel. Escape gives
// 2 although the default is 1, because without a `cancelId` the button labelled Cancel is taken.
test.each<[string, MessageBoxOptions, (dialog: Page) => Promise<void>, number, boolean]>([
  ['Enter presses the default', { message: '?', buttons, defaultId: 1 }, d => answer(d, 'Enter'), 1, false],
  ['Escape cancels', { message: '?', buttons, defaultId: 1 }, d => answer(d, 'Escape'), 2, false],
  [
    'what was being written elsewhere when it opened answers nothing',
    { message: '?', buttons, defaultId: 1, checkboxLabel: 'Always' },
    async d => {
      // These keys come before anyone can have read the message, and those of the next line are a
      // burst of writing that includes a paste. None of them may count: an accepted Escape would
      // give 2, and a ticked box would give true. Only the single Enter at the end presses the
      // default, 1.
      await press(d, 'Tab', 'Enter', '3', 'Space', 'Escape')
      await answer(d, 'Tab', 'Control+v', 'Tab', 'Enter', 'Escape')
      await answer(d, 'Enter')
    },
    1,
    false,
  ],
  ['closing it cancels', { message: '?', buttons, cancelId: 1 }, d => d.close(), 1, false],
  [
    'the box beside the text is told',
    { message: '?', buttons, checkboxLabel: 'Always' },
    async d => {
      await d.getByLabel('Always').check()
      await d.getByRole('button', { name: 'Delete' }).click()
    },
    0,
    true,
  ],
])('a message: %s', async (_, options, act, response, checkboxChecked) => {
  expect(await shown('showMessageBox', options, act)).toEqual({ response, checkboxChecked })
})

test('its window takes no input until a dialog is answered', async () => {
  const { page } = app
  await page.evaluate(() => {
    document.body.innerHTML = '<textarea></textarea>'
  })
  const typed = async (text: string) => {
    await page.mouse.click(20, 20)
    await page.keyboard.type(text)
    return page.locator('textarea').inputValue()
  }
  expect(await typed('before, ')).toBe('before, ')
  await shown('showMessageBox', { message: 'Wait' }, async dialog => {
    expect(await typed('meanwhile, ')).toBe('before, ')
    await answer(dialog, 'Enter')
  })
  expect(await page.evaluate(() => document.activeElement?.tagName)).toBe('TEXTAREA')
  // The click puts the cursor wherever it hits the earlier text, so the new word needn't be at the
  // end.
  expect(await typed('after')).toContain('after')
})

test('an error can be read before the application ends', async () => {
  app.person.see('dialog.showErrorBox')
  // `showErrorBox` blocks until it is answered, so `app.exit(3)` isn't reached while the box is
  // open. The exit then cuts off this call, which is why its rejection is ignored below.
  const asked = app.run(({ app, dialog }) => {
    dialog.showErrorBox('It can’t go on', 'The disk is full.')
    app.exit(3)
  })
  asked.catch(() => {})
  const box = await app.dialog()
  await box.getByText('The disk is full.').waitFor()
  expect(app.isRunning()).toBe(true)
  await answer(box, 'Enter')
  expect(await app.ended).toBe(3)
})
