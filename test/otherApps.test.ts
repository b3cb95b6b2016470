/*
 * Has the chief read and operate a window of another application, whose part is played by a
 * browser page. A story puts its page in `dispatcher.other.page`, queues actions for the model,
 * and follows the proposals until the page has changed or was left alone. The home, the desk and
 * the dispatcher are shared by the whole file. That is why the stories close their pages, and why
 * the one that removes the dispatcher comes last.
 */
import { rmSync } from 'node:fs'
import { afterAll, expect } from 'vitest'
import type { App } from './app.ts'
import { action, button, meetKaelo, say, talk } from './chief.ts'
import { emptyHome } from './home.ts'
import { installDispatcher } from './mac/dispatcher.ts'
import { startMac } from './mac/index.ts'
import { signIn } from './signIn.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'
import type { AppWindow } from './window.ts'

/**
 * The button writes the field's value into the text node behind it, the “-”. The text of the body
 * doesn't include what is in a field, so a name shows up there only after Save was pressed. The
 * field is control 0, the button control 1.
 */
const FORM = `data:text/html,<title>Contacts</title><input aria-label="Name"><button onclick="this.nextSibling.data=document.querySelector('input').value">Save</button>-`

const vendors = await startVendors()
const { ollama } = vendors
const desk = await startMac()
const home = emptyHome()
const dispatcher = await installDispatcher(home)
afterAll(async () => {
  dispatcher.end()
  await desk.end()
})

const story = storyWith(() => ({
  home,
  main: dispatcher.main,
  platform: 'darwin',
  addresses: vendors.addresses,
  env: desk.env,
}))

async function enter(app: App): Promise<AppWindow> {
  const main = await app.window()
  await signIn(main)
  await meetKaelo(main)
  return main
}

/**
 * `ref` is a control's number in the listing, and `expect` the name that the model believes it
 * has. Within this function that parameter hides the `expect` of vitest.
 */
const interact = (ref: number, act: string, expect: string, text?: string) =>
  action('native.interact', { app: 'Contacts', ref, action: act, expect, text })

/** A question that waits for the user. */
const question = ({ page }: AppWindow, text: string) =>
  page
    .locator('section[aria-label^="Proposal: "][data-state="waiting"]')
    .getByText(text, { exact: true })
    .waitFor({ timeout: 30_000 })

/** The result of the last action, and the messages after it. */
const lastTold = () =>
  (ollama.asked.at(-1)?.body.messages ?? [])
    .slice(-3)
    .map(({ content }: { readonly content: unknown }) => content)
    .join('\n')

/**
 * Approving carries out the action. The second click lets the model take its next turn, so its
 * replies have to be queued before this is called.
 */
async function approveAndGoOn(main: AppWindow): Promise<void> {
  await button(main, 'chief.approve').click()
  await button(main, 'chief.go-on').click()
}

story('the user has their name filled in and saved in another application', async ({ app }) => {
  const main = await enter(app)
  const page = await desk.visit(FORM)
  dispatcher.other.page = page
  // Quotation marks, a letter beyond ASCII and a curly apostrophe have to arrive unchanged in the
  // proposal and in the field.
  const name = 'Ada "Å" O’Neil'
  ollama.next(action('native.snapshot', { app: 'Contacts' }), interact(0, 'setValue', 'Name', name))
  await say(main, `Put my name ${name} in there and press Save`)
  // The proposal has to name all three: the control, the text and the application.
  await question(main, 'Name (textfield)')
  await question(main, name)
  await question(main, 'Contacts')
  await main.picture('other-app-question')
  // The listing has reached the model, and its number 1 is what the next action refers to.
  expect(JSON.stringify(ollama.asked.at(-1)?.body.messages)).toContain('[1] button: Save')
  ollama.next(interact(1, 'press', 'Save'), 'Your name is saved.')
  await approveAndGoOn(main)
  await question(main, 'Save (button)')
  await main.picture('other-app-question-small', { width: 960, height: 600 })
  // The field is filled in by now, but Save still waits for its own approval.
  expect(await page.locator('body').innerText()).not.toContain(name)
  await approveAndGoOn(main)
  await talk(main).getByText('Your name is saved.').waitFor()
  expect(await page.locator('body').innerText()).toContain(name)
  // The typed text belongs to the user, and isn't in the chief's memory.
  const memory = await main.page.evaluate(async () => {
    const { agentId } = await window.tavik.chief.getConfig()
    return window.tavik.agentFiles.read(agentId ?? '', agentId ?? '', 'Memory.md')
  })
  // The memory says what kind of action was taken, without the words that were typed.
  expect(JSON.stringify(memory)).toContain('Press or fill a control in an app')
  expect(JSON.stringify(memory)).not.toContain('Ada')
  await page.close()
})

story('a field without a name is filled in, and emptied', async ({ app }) => {
  const main = await enter(app)
  const page = await desk.visit('data:text/html,<input>')
  dispatcher.other.page = page
  // The empty text has to be carried out as a value, and not be taken for a missing one.
  for (const text of ['Ada', '']) {
    // The input has no label, so the expected name is empty, and the proposal says so in words.
    ollama.next(interact(0, 'setValue', '', text))
    await say(main, text ? 'Write Ada there' : 'Clear it')
    await question(main, 'textfield without a name')
    await button(main, 'chief.approve').click()
    await expect.poll(() => page.locator('input').inputValue()).toBe(text)
  }
  await page.close()
})

story('what has another name by now is not pressed, whenever that changed', async ({ app }) => {
  const main = await enter(app)
  const page = await desk.visit(FORM)
  dispatcher.other.page = page
  // Changes the label along with what a press does, so a press on the renamed button would leave
  // “pressed” in the page.
  const rename = (name: string) =>
    page.locator('button').evaluate((save, text) => {
      save.textContent = text
      save.onclick = () => document.body.append('pressed')
    }, name)
  ollama.next(interact(1, 'press', 'Save'), 'Now it would delete.')
  await say(main, 'Press Save')
  await question(main, 'Save (button)')
  // The name changes between the question and the approval, so it has to be compared once more
  // when the user approves.
  await rename('Delete')
  await button(main, 'chief.approve').click()
  await talk(main)
    .getByText("Not done. The window changed — control 1 is now 'Delete', not 'Save'.")
    .waitFor()
  await main.picture('other-app-changed')
  await button(main, 'chief.go-on').click()
  await talk(main).getByText('Now it would delete.').waitFor()

  // Now the name differs before the model acts. It is told so at once, and the user gets no
  // question.
  ollama.next(interact(1, 'press', 'Save'), 'There is no Save any more.')
  await say(main, 'Press Save again')
  await talk(main).getByText('There is no Save any more.').waitFor()
  expect(lastTold()).toContain("control 1 is now 'Delete', not 'Save'. Nothing was done.")
  expect(await page.locator('body').innerText()).not.toContain('pressed')
  await page.close()
})

story('a control is pressed under the name that was read, unless another looks the same', async ({ app }) => {
  const main = await enter(app)
  // The first name has a no-break space and an invisible direction mark, which a model is unlikely
  // to repeat. Leave out spaces and the mark, and it is “Nom:>>>”, just as the “Nom : > >>” that
  // is asked for below.
  const buttons = ['Nom\u00a0\u200e: >>>', 'Delete', 'Delete'].map(
    name => `<button onclick="document.title += 'pressed'">${name}</button>`,
  )
  const page = await desk.visit(`data:text/html;charset=utf-8,${encodeURIComponent(buttons.join(''))}`)
  dispatcher.other.page = page
  // The first action is refused because two buttons are called Delete, and the refusal leads to
  // the second reply without a question to the user.
  ollama.next(interact(1, 'press', 'Delete'), interact(0, 'press', 'Nom : > >>'))
  await say(main, 'Press them')
  await question(main, 'Nom \u200e: >>> (button)')
  expect(lastTold()).toContain("'Delete' is in the window 2 times")
  await button(main, 'chief.approve').click()
  // The page has no title at first and each press appends to it, so this also shows that there was
  // just one.
  await expect.poll(() => page.title()).toBe('pressed')
  await page.close()
})

story('an application that is banned, silent or out of reach is refused in a sentence', async ({ app }) => {
  const main = await enter(app)
  // Answers what the model was told. The sentence in `answer` has to be new for each call, or the
  // wait would end with an earlier one.
  const ask = async (name: string, answer: string) => {
    ollama.next(action('native.snapshot', { app: name }), answer)
    await say(main, `What is in ${name}?`)
    await talk(main).getByText(answer).waitFor({ timeout: 30_000 })
    return lastTold()
  }
  expect(await ask('com.bitwarden.desktop', 'I may not.')).toContain(
    'agents may never look into such an application',
  )
  // The title gives nothing away, so it is the address that has to lead to the refusal.
  const bank = await desk.visit('https://my-bank.example/', '<title>Welcome</title>')
  expect(await ask('Google Chrome', 'Nor the bank.')).toContain("'my-bank.example' deals with money")
  await bank.close()
  dispatcher.other.page = null
  expect(await ask('Contacts', 'It is silent.')).toContain('the application gave no answer')
  expect(await ask('Nothing', 'I do not find it.')).toContain("Couldn't resolve 'Nothing' to an application")
  // The file goes before the process, so that it can't be started again from there.
  rmSync(dispatcher.path)
  process.kill(dispatcher.pid(), 'SIGKILL')
  expect(await ask('Contacts', 'It is gone.')).toContain(
    'run this in DuvevOV’s folder: native/tvk-dispatch/build.sh',
  )
  const targets = main.page.evaluate(() => window.tavik.control.diagTargets())
  await expect(targets).rejects.toThrow('native/tvk-dispatch/build.sh')
})
