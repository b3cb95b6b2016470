/*
 * Runs the scripts that list and operate a page's controls in a real browser, without the rest of
 * the application. A test sets the content, lists the elements, changes the page where that is the
 * point, and hands a listed element back to be clicked or filled in. The outcome is read from the
 * page itself, often from its title, or from the problem that the script answers. All tests share
 * one page, so each begins with content of its own.
 */
import { chromium } from 'playwright-core'
import { afterAll, expect, test } from 'vitest'
import {
  actionScript,
  ENUMERATE_JS,
  type ListedElement,
  type PageAction,
  READ_BACK_JS,
} from '../src/main/services/browser/live/pageElements.ts'
import { findBrowser } from '../src/shell/browser/find.ts'

const browser = await chromium.launch({ executablePath: findBrowser(), args: ['--no-sandbox'] })
afterAll(() => browser.close())
const page = await browser.newPage()

/**
 * The script is the text of a function, so it is put in parentheses and called. For a string,
 * `evaluate` can't know the type of the result.
 */
const listed = () => page.evaluate(`(${ENUMERATE_JS})()`) as Promise<ListedElement[]>
/**
 * Keeps only role and name. A test that wants to act on an element calls `listed` afterwards.
 */
const list = async (html: string) => {
  await page.setContent(html)
  return (await listed()).map(({ role, name }) => `${role}: ${name}`)
}
const act = (element: ListedElement, wanted: PageAction) =>
  page.evaluate(`(${actionScript(element, wanted)})()`)

// Names come from the text, a label, a placeholder or a value, with white space joined and at most
// 80 characters. What is hidden or disabled is left out, and so is a link that leads nowhere.
// Passwords don't appear, even in a field that shows them. Controls with equal names get the text
// beside them, as in “Delete — Mum”, but a textbox and a button that are both called Search need
// none.
test.each([
  ['<a href="/x"> To\n x </a><a>Anchor</a>', ['link: To x']],
  ['<button><svg></svg></button><button aria-label="Close"></button>', ['button: Close']],
  ['<button disabled>A</button><fieldset disabled><input name="b"></fieldset>', []],
  [
    '<input type="hidden" name="a"><p hidden><button>B</button></p><button style="visibility:hidden">C</button>',
    [],
  ],
  [
    '<input type="email" placeholder="Mail"><input type="submit" value="Go">',
    ['textbox: Mail', 'button: Go'],
  ],
  ['<label>I agree <input type="checkbox"></label>', ['checkbox: I agree']],
  ['<input name="card" value="4711">', ['textbox: 4711']],
  ['<input type="password" name="key" value="hunter2">', ['textbox: key']],
  ['<input autocomplete="current-password" name="shown" value="hunter2">', ['textbox: shown']],
  ['<div role="button">Go</div><p contenteditable="true">Note</p>', ['button: Go', 'other: Note']],
  ['<p contenteditable>Note</p><p contenteditable="false">Date</p>', ['other: Note']],
  [`<button>${'x'.repeat(100)}</button>`, [`button: ${'x'.repeat(80)}`]],
  [
    '<ul><li>Carl <b>Lunch?</b> <button>Delete</button><li>Mum <button>Delete</button></ul>',
    ['button: Delete — Carl Lunch?', 'button: Delete — Mum'],
  ],
  [
    '<p><img alt="Cat"><button>Like</button></p><p><input name="a" value="Dog"><button>Like</button></p>',
    ['button: Like — Cat', 'textbox: Dog', 'button: Like — Dog'],
  ],
  [
    '<p>One <a href="/1"><button>Go</button></a></p><p>Two <a href="/2"><button>Go</button></a></p>',
    ['button: Go — One', 'button: Go — Two'],
  ],
  ['<input placeholder="Search"><button>Search</button>', ['textbox: Search', 'button: Search']],
])('of %s can be named: %j', async (html, named) => {
  expect(await list(html)).toEqual(named)
})

test('a long page is listed up to its sixtieth element', async () => {
  expect(await list('<button>x</button>'.repeat(75))).toHaveLength(60)
})

test('what a field can’t hold is refused, and leaves it as it was', async () => {
  // The refs below follow this order: 0 is the select, 1 the number, 2 the checkbox, 3 the
  // read-only input, 4 the textarea and 5 the paragraph.
  await list(`<select aria-label="Size"><option>Small<option disabled>Large</select><input type="number" name="count" value="1">
    <input type="checkbox" name="box"><input readonly name="fixed"><textarea name="note"></textarea>
    <p contenteditable="true" aria-label="Letter">Dear</p>`)
  const elements = await listed()
  const type = (ref: number, text: string) => act(elements[ref] as ListedElement, { action: 'type', text })
  // Large is there but disabled, so it is refused, and Small is the only choice on offer.
  expect(await type(0, 'Large')).toMatchObject({ problem: 'noChoice', choices: ['Small'] })
  // A number field can't hold “1,5”, and a browser would empty it. The old 1 has to stay.
  expect(await type(1, '1,5')).toMatchObject({ problem: 'noText' })
  expect(await page.inputValue('[name=count]')).toBe('1')
  expect(await type(2, 'yes')).toMatchObject({ problem: 'noText' })
  expect(await type(3, 'x')).toMatchObject({ problem: 'noText' })
  // A textarea has plain line feeds in its value, so the pair counts as one break and not as a
  // difference.
  expect(await type(4, 'one\r\ntwo')).toEqual({})
  expect(await page.inputValue('textarea')).toBe('one\ntwo')
  expect(await type(5, 'Hello\n\nAnn')).toEqual({})
  expect(await page.innerText('p')).toBe('Hello\n\nAnn')
})

// The last column is what the field is reported to hold, and undefined means that nothing is
// reported. “Hello Ann” cut to five characters gives “Hello”, and a password cut the same way
// gives five dots. Choosing Ben by “ben” or ending lines differently is no difference worth
// telling.
test.each([
  ['<input aria-label="To" maxlength="99" oninput="value = value.slice(0, 5)">', 'Hello Ann', 'Hello'],
  ['<input aria-label="To" onchange="value = value.replace(/[^0-9]/g, \'\')">', 'Ann', ''],
  ['<input aria-label="To" type="password" oninput="value = value.slice(0, 5)">', 'hunter2', '•••••'],
  ['<p contenteditable aria-label="To">Dear', 'Hello\n\nAnn', undefined],
  // Editors that keep their own record of the text put that back as soon as they notice.
  ['<p contenteditable aria-label="To" id="own">Dear', 'Hello', 'Dear'],
  ['<select aria-label="To"><option>Ann<option>Ben</select>', 'ben', undefined],
  ['<textarea aria-label="To"></textarea>', 'one\r\ntwo ', undefined],
])(
  'of %s, in which “%s” was typed, it is told what stands there if that differs: %s',
  async (html, text, holds) => {
    await page.setContent(html)
    // The block keeps `own` out of the page's global scope. Without its comparison, the observer
    // would answer its own change again and again.
    await page.evaluate(`{
    const own = document.querySelector('#own')
    if (own) new MutationObserver(() => { if (own.innerText !== 'Dear') own.innerText = 'Dear' })
      .observe(own, { childList: true, subtree: true, characterData: true })
  }`)
    const [field] = await listed()
    // The action reports no problem, even where the page then changes the text. That comes to
    // light only when the field is read back.
    expect(await act(field as ListedElement, { action: 'type', text })).toEqual({})
    expect(await page.evaluate(`(${READ_BACK_JS})()`)).toEqual(holds === undefined ? {} : { holds })
  },
)

/**
 * Each button writes its mail into the title, without any markup after the name: “Carl <i
 * contenteditable>Yes</i>” becomes “Carl”.
 */
const inbox = (...mails: readonly string[]) =>
  `<ul>${mails.map(mail => `<li>${mail} <button onclick="document.title = '${mail.split(' <')[0]}'">Delete</button>`).join('')}</ul>`

// The last column is the mail whose button was pressed, or empty for none. If Carl's mail is gone,
// Ann's now stands in its place and must be left alone. With two mails from Carl it is unclear
// which was meant, so neither is touched. A time that goes on from 1 to 2 minutes doesn't make it
// another mail.
test.each([
  ['a mail comes in', ['Carl', 'Mum'], ['Ann', 'Carl', 'Mum'], 'Carl'],
  ['it is gone', ['Carl', 'Mum'], ['Ann', 'Mum'], ''],
  ['it is the only one left', ['Carl', 'Mum'], ['Carl'], ''],
  ['another like it has come', ['Carl', 'Mum'], ['Carl', 'Carl', 'Mum'], ''],
  ['the only one has an answer begun', ['Carl'], ['Carl <i contenteditable>Yes</i>'], 'Carl'],
  ['its time goes on', ['Carl 1 min'], ['Carl 2 min'], 'Carl 2 min'],
])(
  '“Delete” is pressed for the mail that was meant, or for none: %s',
  async (_case, before, after, deleted) => {
    await page.setContent(inbox(...before))
    const [first] = await listed()
    // All nodes are new after this, so the button has to be found by what was listed about it and
    // not by being the same object.
    await page.setContent(inbox(...after))
    await act(first as ListedElement, { action: 'click' })
    expect(await page.title()).toBe(deleted)
  },
)

/**
 * Two lines with the same button, so that only the order beside it tells them apart.
 */
const ORDERS = ['1001', '1002'].map(order => `<li><i>Order ${order}</i> <button>Cancel</button>`).join('')

/** Each page says in its title what was pressed. What happens meanwhile is the page’s own doing, or the user’s click. */
test.each([
  ['<a href="/2" title="Lamp"><img></a><a href="/2">Lamp</a>', 'Lamp', '', 'Lamp'],
  ['<button>Sign up</button><button>Sign up</button>', 'Sign up (2 of 2)', '', 'Sign up'],
  ['<a href="#sure">Delete</a><a href="#sure" id="b">Delete</a>', 'Delete (2 of 2)', '', 'b'],
  ['<button>Send</button><p>Saving', 'Send', 'document.querySelector("p").textContent = "Saved"', 'Send'],
  ['<button>Send</button>', 'Send', 'document.body.innerHTML += "<p>New! <button>Send</button>"', 'Send'],
  [`<ul>${ORDERS}</ul>`, 'Cancel — Order 1001', 'document.querySelector("i").append(", 5 min")', ''],
  [`<ul>${ORDERS}</ul>`, 'Cancel — Order 1002', 'document.querySelectorAll("i")[1].append(" 5")', 'Cancel'],
  // The list shows the second order in the first one's line.
  [
    `<ul>${ORDERS}</ul>`,
    'Cancel — Order 1001',
    'document.querySelector("i").textContent = "Order 1002"; document.querySelector("li + li").remove()',
    '',
  ],
  [
    '<button id="a">Pay 12 €</button>',
    'Pay 12 €',
    'document.querySelector("#a").textContent = "Pay 99 €"',
    '',
  ],
  ['<h1>Carl</h1><button>Delete</button>', 'Delete', { click: 'h1', shows: 'Mum' }, ''],
  // The user goes to the list's next page.
  [`<ul>${ORDERS}</ul>`, 'Cancel — Order 1001', { click: 'i', shows: 'Order 1003' }, ''],
  ['<h1>Carl</h1><button>Delete</button>', 'Delete', { click: 'h1', shows: 'Carl' }, 'Delete'],
  ['<p contenteditable>Dear</p><button>Send</button>', 'Send', { click: 'p', shows: 'Dear Mum' }, 'Send'],
])('of %s, “%s” is pressed unless it is another now: %j', async (html, name, meanwhile, pressed) => {
  await page.setContent(html)
  // Reports any click by the id, the title or the text of what was hit. Preventing the default
  // keeps links from leaving the page.
  await page.evaluate(`document.title = ''; document.onclick = event => {
    event.preventDefault()
    document.title = event.target.id || event.target.title || event.target.innerText
  }`)
  // Of controls that nothing else tells apart, the second is listed as “Sign up (2 of 2)”.
  const meant = (await listed()).find(each => each.name === name)
  if (typeof meanwhile === 'string') await page.evaluate(meanwhile)
  else {
    // A real click, as by the user. It writes to the title as well, so that is emptied again
    // before the text changes. If the heading then says Mum where it said Carl, Delete is not
    // pressed. If it still says Carl, it is.
    await page.click(meanwhile.click)
    await page.evaluate(
      `document.title = ''; document.querySelector('${meanwhile.click}').textContent = '${meanwhile.shows}'`,
    )
  }
  await act(meant as ListedElement, { action: 'click' })
  expect(await page.title()).toBe(pressed)
})

// The menu switches on each press of the main button. If the script caused two, it would be closed
// again, and with none it would never open.
test('a menu that opens as soon as the mouse goes down is opened, once', async () => {
  await page.setContent('<button>Menu</button><p hidden>Rename')
  await page.evaluate(`{
    const menu = document.querySelector('p')
    document.querySelector('button').onpointerdown = ({ button }) => { if (button === 0) menu.hidden = !menu.hidden }
  }`)
  const [menu] = await listed()
  await act(menu as ListedElement, { action: 'click' })
  expect(await page.isVisible('p')).toBe(true)
})

// Each page miscounts if the events differ from those of a mouse. Preventing the default of
// pointerdown has to keep mousedown away, or the first adds two. A click with a detail of 0 passes
// for the keyboard, and the second adds two. A mousedown at position 0 lies left of the button,
// which has a margin of 99 pixels, and the third adds none.
test.each([
  [
    'also listens to mice of old browsers',
    'b.onpointerdown = e => { e.preventDefault(); add() }; b.onmousedown = add',
  ],
  [
    'is for keyboards as well',
    'b.onmousedown = add; b.onclick = ({ detail }) => { if (detail === 0) add() }',
  ],
  [
    'stands in a dialog that closes when something beside it is pressed',
    `const { left } = b.getBoundingClientRect()
    document.onmousedown = ({ clientX }) => { if (clientX < left) b.remove() }; b.onclick = () => { if (b.isConnected) add() }`,
  ],
])('a button that %s adds one thing, as with a real mouse', async (_case, script) => {
  await page.setContent('<button style="margin: 99px">Add</button><output>0')
  await page.evaluate(`{
    const [b, count] = document.querySelectorAll('button, output')
    const add = () => count.value++
    ${script}
  }`)
  const [button] = await listed()
  await act(button as ListedElement, { action: 'click' })
  expect(await page.innerText('output')).toBe('1')
})

test('a line that shows another order once the user has scrolled isn’t the one that was meant', async () => {
  await page.setContent(`<ul>${ORDERS}</ul>`)
  // Every line gets another order as soon as the wheel turns, as in a list that reuses its lines.
  await page.evaluate(`document.title = ''; document.onclick = () => document.title = 'pressed'
    onwheel = () => document.querySelectorAll('i').forEach(each => each.textContent = 'Order 10' + Math.random())`)
  const [first] = await listed()
  await page.mouse.wheel(0, 100)
  // The wheel's event arrives some time after the call, so the test waits until the first order
  // has gone.
  await page.waitForFunction(`!document.body.innerText.includes('1001')`)
  expect(await act(first as ListedElement, { action: 'click' })).toEqual({ problem: 'gone' })
  expect(await page.title()).toBe('')
})

// Both mails have the same buttons with the same ids, so only what else has changed can tell that
// another mail is open.
test('of two questions about a page, the second holds after the first only while the same is open', async () => {
  const mail = (from: string) =>
    `<h1>${from}</h1><button id="star">Star</button><button id="del">Delete</button>`
  await page.setContent(`<nav>Mum</nav><main>${mail('Carl')}</main>`)
  // Delete appends to the title, so a second press would show even after the first one.
  await page.evaluate(`document.title = ''; document.onclick = ({ target }) => {
    if (target.id === 'star') target.after('Starred')
    if (target.id === 'del') document.title += document.querySelector('h1').innerText
    if (target.localName === 'nav') document.querySelector('main').innerHTML = '${mail('Mum')}'
  }`)
  const press = (from: readonly ListedElement[], name: string) =>
    act(from.find(each => each.name === name) as ListedElement, { action: 'click' })
  const first = await listed()
  await press(first, 'Star')
  // The user's click changes nothing here, and neither it nor the mark left by Star makes the
  // first listing outdated.
  await page.click('h1')
  await press(first, 'Delete')
  expect(await page.title()).toBe('Carl')
  await page.click('nav')
  // The same listing is refused once the click in the navigation has opened the other mail.
  expect(await press(first, 'Delete')).toEqual({ problem: 'goneOn' })
  // Acting on a new listing works, but doesn't make the old one valid again.
  await press(await listed(), 'Star')
  expect(await press(first, 'Delete')).toEqual({ problem: 'goneOn' })
  expect(await page.title()).toBe('Carl')
})

test('a form that the user has opened is filled in, though they have clicked on it since it was listed', async () => {
  await page.setContent('<nav>Open</nav><main></main>')
  await page.evaluate(`document.querySelector('nav').onclick = () => document.querySelector('main').innerHTML =
    '<h1>Order</h1><input placeholder="Name"><input placeholder="Town">'`)
  // Nothing can be filled in yet. The call is there so that opening the form comes after a
  // listing, as it does with a user.
  await listed()
  await page.click('nav')
  const fields = await listed()
  await page.click('h1')
  // The click on the heading left the form as it was, so both fields still take their text.
  for (const field of fields) expect(await act(field, { action: 'type', text: 'Ulm' })).toEqual({})
})

// Two buttons called Apply need the text around them, and here that includes fields with numbers.
// The labels may be used, which gives “Card Number CVC”, but not the values. A short value such as
// 4711 can name a field in the table above, whereas the long number in `card` must not.
test('no number of a card and no code is part of a name', async () => {
  const names =
    await list(`<form><label>Card Number <input autocomplete="billing cc-number" value="4111 1111 1111 1111"></label>
    <label>CVC <input value="737"></label><button>Apply</button></form>
    <form>Code <input autocomplete="one-time-code" name="code" value="990011"><input name="card" value="4111111111111111"><button>Apply</button></form>`)
  expect(names).toContain('button: Apply — Card Number CVC')
  expect(names.join()).not.toMatch(/4111|737|9900/)
})
