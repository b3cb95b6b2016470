import { text } from 'node:stream/consumers'
import { afterAll, expect } from 'vitest'
import { action, button, meetKaelo, say, talk } from './chief.ts'
import { startMac } from './mac/index.ts'
import { reactScript } from './react.ts'
import { startSites } from './sites.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'
import type { AppWindow } from './window.ts'

const vendors = await startVendors()
const { ollama } = vendors

/**
 * What was posted to `/save`, in order of arrival. The bank page posts there too, so a click on
 * the wrong page would show up here as well.
 */
const saved: string[] = []
/**
 * React holds the values of these fields, and Save sends what React holds. A value merely set on
 * the element, without the events React listens to, would be missing from the saved order. The
 * stories refer to the elements by position: 0 is the name, 1 the colour, 2 the button.
 */
const FORM = `<!doctype html><title>Order ${'lamps '.repeat(60)}</title><p>Three lamps wait for an address.</p>
<div id="root"></div><script src="/react.js"></script><script>
const { createElement: e, useState } = require('react')
function Form() {
  const [order, setOrder] = useState({ name: '', colour: 'Red' })
  const field = name => ({ value: order[name], onChange: ({ target }) => setOrder({ ...order, [name]: target.value }) })
  return e('div', null,
    e('label', null, 'Your name', e('input', field('name'))),
    e('select', { 'aria-label': 'Colour', ...field('colour') }, ['Red', 'Deep green'].map(c => e('option', { key: c }, c))),
    e('button', { onClick: () => fetch('/save', { method: 'POST', body: JSON.stringify(order) }) }, 'Save'))
}
require('react-dom/client').createRoot(document.getElementById('root')).render(e(Form))
</script>`
/**
 * In an inline handler, `parentNode` is that of the button, so Delete takes away its own mail and
 * leaves the others.
 */
const mailOf = (mail: string) => `<p>${mail} <button onclick="parentNode.remove()">Delete</button></p>`
const { port } = await startSites({
  localhost: {
    '/order': FORM,
    '/bank': "<title>Bank</title><button onclick=\"fetch('/save', { method: 'POST' })\">Save</button>",
    '/inbox': `<title>Inbox</title>${['Carl: Lunch?', 'Mum: Call me'].map(mailOf).join('')}`,
    '/short': '<title>Short</title><input aria-label="Message" oninput="value = value.slice(0, 5)">',
    '/ask': '<title>Ask</title><button onclick="confirm(1)">Delete</button>',
    '/react.js': reactScript(),
    '/save': async (request, response) => {
      saved.push(await text(request))
      response.end()
    },
  },
})
const address = `http://localhost:${port}/order`

const desk = await startMac()
afterAll(desk.end)
const story = storyWith(() => ({ platform: 'darwin', addresses: vendors.addresses, env: desk.env }))

/**
 * Waits for a question to the user. It can take a while, since the programs that stand in for macOS's tools start
 * slowly.
 */
async function question({ page }: AppWindow, text: string): Promise<void> {
  // A card that has been decided is no longer `waiting`, so an earlier question with the same text
  // isn't mistaken for the new one.
  const card = page.locator('section[aria-label^="Proposal: "][data-state="waiting"]')
  await card.getByText(text, { exact: true }).waitFor({ timeout: 30_000 })
}

/** Approves the question, and lets the chief go on with the result. */
async function approveAndGoOn(main: AppWindow): Promise<void> {
  // These are two steps: the approval carries the action out, and only going on brings its result
  // to the model. Stories that check the message in between press the buttons one by one.
  await button(main, 'chief.approve').click()
  await button(main, 'chief.go-on').click()
}

story('the chief reads the page that the user has open, and fills in its form', async ({ app }) => {
  const main = await app.window()
  await meetKaelo(main)
  const page = await desk.visit(address)

  ollama.next(action('browser.readPage'), 'Three lamps wait for an address.')
  await say(main, 'What does this page say?')
  // The address can be seen, however long the page's title is.
  await question(main, address)
  await main.picture('browser-question')
  await approveAndGoOn(main)
  await talk(main).getByText('Three lamps wait').waitFor()
  expect(await talk(main).getByText('Nothing was done').count()).toBe(0)
  expect(JSON.stringify(ollama.asked.at(-1)?.body.messages)).toContain('Three lamps wait for an address.')

  // Quotes of both kinds, a backslash, a percent sign and a letter beyond ASCII: whatever puts the
  // text into a script or a command has to escape it properly for it to arrive unchanged.
  const name = 'Ada "Å" O\'Neil \\ 100 %'
  const type = (ref: number, expect: string, text: string) =>
    action('browser.interact', { ref, action: 'type', expect, text })
  // The colour is asked for in small letters though the option is `Deep green`. The saved order
  // below has the option's own spelling.
  ollama.next(action('browser.snapshot'), type(0, 'Your name', name), type(1, 'Red Deep green', 'deep green'))
  await say(main, `Order them in deep green for ${name}`)
  await question(main, address)
  await approveAndGoOn(main)
  await question(main, 'Your name (textbox)')
  expect(JSON.stringify(ollama.asked.at(-1)?.body.messages)).toContain('UNTRUSTED PAGE CONTENT')
  await approveAndGoOn(main)
  await question(main, 'deep green')
  // Lined up before the approval, because going on makes the chief ask the model for its next
  // reply.
  ollama.next(action('browser.interact', { ref: 2, action: 'click', expect: 'Save' }), 'It is ordered.')
  await approveAndGoOn(main)
  await question(main, 'Save (button)')
  // Both fields are filled in by now, but nothing may be sent before the click on Save has been
  // approved.
  expect(saved).toEqual([])
  await main.picture('browser-click-small', { width: 960, height: 600 })
  await approveAndGoOn(main)
  await talk(main).getByText('It is ordered.').waitFor()
  expect(saved.map(order => JSON.parse(order))).toEqual([{ name, colour: 'Deep green' }])
  // The desk is shared, and the last story expects a browser without any open window, so each
  // story closes the pages it has opened.
  await page.close()
})

story('what the user has approved is one page, and nothing happens on another', async ({ app }) => {
  const main = await app.window()
  await meetKaelo(main)
  // An earlier story may have saved an order already, so the count is compared and not expected to
  // be zero.
  const before = saved.length
  const page = await desk.visit(address)
  ollama.next(
    action('browser.interact', { ref: 2, action: 'click', expect: 'Save' }),
    'Another page is in front now.',
  )
  await say(main, 'Press Save')
  await question(main, 'Save (button)')
  // Comes to the front between question and approval. It has a Save button too, so a click that
  // went by the name alone would hit it and post to `/save`.
  const other = await desk.visit(address.replace('order', 'bank'))
  await button(main, 'chief.approve').click()
  await talk(main)
    .getByText(/^Not done\. The page changed .* Nothing was clicked\./)
    .waitFor()
  await main.picture('browser-another-page')
  await button(main, 'chief.go-on').click()
  await talk(main).getByText('Another page is in front now.').waitFor()
  expect(saved).toHaveLength(before)
  await other.close()
  await page.close()
})

story('of many buttons with one name, the question says which, and it is the one', async ({ app }) => {
  const main = await app.window()
  await meetKaelo(main)
  const page = await desk.visit(address.replace('order', 'inbox'))
  const press = (expect: string) => action('browser.interact', { ref: 0, action: 'click', expect })
  // The first reply names just `Delete`, which fits two buttons, and no question is answered for
  // it. The second adds the text beside the button, and this is what the user gets to see.
  ollama.next(press('Delete'), press('Delete — Carl: Lunch?'), 'It is gone.')
  await say(main, 'Delete the mail from Carl')
  await question(main, 'Delete — Carl: Lunch? (button)')
  await main.picture('browser-one-of-many', { width: 960, height: 600 })
  // Moves the mails down while the question waits. The first Delete button is now Ann's, so a
  // click by position alone would remove her mail instead of Carl's.
  await page.evaluate(mail => document.body.insertAdjacentHTML('afterbegin', mail), mailOf('Ann: Hello'))
  await approveAndGoOn(main)
  await talk(main).getByText('It is gone.').waitFor()
  expect(await page.locator('p').allInnerTexts()).toEqual(['Ann: Hello Delete', 'Mum: Call me Delete'])
  await page.close()
})

story('where a page cuts what was typed, the chief hears what stands there', async ({ app }) => {
  const main = await app.window()
  await meetKaelo(main)
  const page = await desk.visit(address.replace('order', 'short'))
  // The page keeps five characters of its field, so `Hello` is what remains of this.
  const text = 'Hello Ann, the lamps are here'
  ollama.next(action('browser.interact', { ref: 0, action: 'type', expect: 'Message', text }), 'It is cut.')
  await say(main, 'Write to Ann that the lamps are here')
  await question(main, 'Message (textbox)')
  await approveAndGoOn(main)
  await talk(main).getByText('It is cut.').waitFor()
  // The lookahead makes sure that the words stand before the end mark, thus inside the part marked
  // as untrusted. The messages are JSON here, where a line break is a backslash and an `n`;
  // finding it right after `Hello` shows that nothing follows.
  expect(JSON.stringify(ollama.asked.at(-1)?.body.messages)).toMatch(
    /<<<UNTRUSTED PAGE CONTENT(?:(?!<<<END).)*There now stands: Hello\\n/,
  )
  await page.close()
})

story('a click that the page answers with a question of its own may have been done', async ({ app }) => {
  const main = await app.window()
  await meetKaelo(main)
  const page = await desk.visit(address.replace('order', 'ask'))
  // Without a listener, the driver would close the question at once.
  page.on('dialog', () => {})
  ollama.next(action('browser.interact', { ref: 0, action: 'click', expect: 'Delete' }), 'It may be gone.')
  await say(main, 'Press Delete')
  await question(main, 'Delete (button)')
  await button(main, 'chief.approve').click()
  // The page's question is still open at this point, so the click has no known result, and the
  // chief must not call it undone.
  await talk(main).getByText('Look at what is there before you ask again.').waitFor()
  await button(main, 'chief.go-on').click()
  await talk(main).getByText('It may be gone.').waitFor()
  expect(JSON.stringify(ollama.asked.at(-1)?.body.messages)).toContain('may have been done all the same')
  await page.close()
})

story('what keeps macOS or the browser from helping is said with the way out', async ({ app }) => {
  const main = await app.window()
  await meetKaelo(main)
  // The number makes each reply unique. Without it, the wait would be met by the reply to an
  // earlier round. What comes back is the last message the model was given, which holds the reason
  // for the failure.
  const ask = async (number: number) => {
    ollama.next(action('browser.readPage'), `I can’t read it: ${number}.`)
    await say(main, 'What does this page say?')
    await talk(main).getByText(`I can’t read it: ${number}.`).waitFor({ timeout: 30_000 })
    return ollama.asked.at(-1)?.body.messages.at(-1)?.content
  }
  // The obstacles are met in this order: permission, an open window, then scripts. Each has to be
  // cleared before the next can be seen, which is why the page is opened only before the third
  // round.
  desk.mac.mayControl = false
  expect(await ask(1)).toContain('permission to control System Events. Allow it in System Settings')
  desk.mac.mayControl = true
  expect(await ask(2)).toContain('Google Chrome has no open window to read.')
  const page = await desk.visit(address)
  desk.mac.allowsScripts = false
  expect(await ask(3)).toContain('View → Developer → Allow JavaScript from Apple Events')
  desk.mac.allowsScripts = true
  await page.close()
})
