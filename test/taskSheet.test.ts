/*
 * Follows tasks in their sheet while scripted vendors let them stream, fail, hang or finish. An
 * answer has to be queued before the click that asks for it. The vendors belong to the whole file,
 * so a standing answer that one story sets lasts into the next. The two media stories start
 * applications of their own, one of them twice on the same home. The last story needs no model,
 * since it writes a huge result into a task directly.
 */
import { expect } from 'vitest'
import type { App, Options } from './app.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'
import { serveMedia } from './vendors/media.ts'
import type { AppWindow } from './window.ts'

const vendors = await startVendors()
const story = storyWith(() => ({ addresses: vendors.addresses }))

/**
 * Adds a provider and an agent, and reloads the page last, so that it loads with both in place.
 * Callers ask the application for its window again afterwards.
 */
const hireAgent = ({ page }: AppWindow) =>
  page.evaluate(async () => {
    const { agents, providers } = window.tavik
    const cloud = {
      vendor: 'anthropic',
      name: 'Cloud',
      type: 'cloud',
      defaultModel: '',
      enabled: true,
    } as const
    await providers.add(cloud, 'key')
    await agents.create({ workspaceId: 'ws-default', name: 'Mira', icon: '', color: '#4A9EFF' })
    location.reload()
  })

/** Sends a request with the dispatch bar, and opens the sheet of its task. */
async function dispatch(main: AppWindow, text: string): Promise<void> {
  await main.type('app.dispatch-a-task-to-your-agents-shi', text)
  await main.click('app.play-click-2')
  // Playwright matches the name by part, so a button that shows more than the request is found
  // too. If several fit, the first is opened.
  await main.page.getByRole('button', { name: text }).first().click()
}

/** The output as another program gets it when it is copied and pasted there. */
async function pasted({ page, click }: AppWindow): Promise<string> {
  await click('taskDetail.copy-output')
  const sheet = page.getByRole('dialog', { name: 'Task' })
  // The field is put inside the dialog, so that focusing it doesn't leave the sheet.
  await sheet.evaluate(dialog => {
    const other = document.createElement('div')
    other.contentEditable = 'true'
    other.id = 'other'
    dialog.append(other)
  })
  const other = page.locator('#other')
  // The copy may not have reached the clipboard when the click returns, so pasting is repeated
  // until something arrives.
  await expect
    .poll(async () => {
      await other.focus()
      await page.keyboard.press('ControlOrMeta+V')
      return other.innerHTML()
    })
    .not.toBe('')
  const html = await other.innerHTML()
  // If it stayed, a second call on the same sheet would find two elements with this id.
  await other.evaluate(element => element.remove())
  return html
}

story('a task is watched, read, flagged, retried and cancelled in its sheet', async ({ app }) => {
  await hireAgent(await app.window())
  const main = await app.window()
  // A locator looks its element up at each use, so this one serves all the sheets that the story
  // opens in turn.
  const sheet = main.page.getByRole('dialog', { name: 'Task' })
  const see = (text: string) => sheet.getByText(text).first().waitFor()

  // Resolved only after `STREAMING` has been seen, so that the answer can't be over before the
  // check.
  const opened = Promise.withResolvers<void>()
  vendors.anthropic.next({
    thinking: 'The user wants lamps. ',
    text: `Lamps: ${'word '.repeat(60)}**the last one**`,
    until: opened.promise,
    rate: 40,
  })
  await dispatch(main, 'Compare lamps')
  await see('STREAMING')
  opened.resolve()
  await main.page.getByText('The user wants lamps.').waitFor()
  await see('DONE')
  await see('the last one')
  // The stars of the Markdown have to arrive as a tag, so the copy carries formatting and not the
  // source.
  expect(await pasted(main)).toContain('<strong>the last one</strong>')
  await main.click('taskDetail.preview-artifact')
  await main.page.getByRole('dialog', { name: 'Artifact' }).getByText('the last one').waitFor()
  await main.page.keyboard.press('Escape')
  await main.click('taskDetail.flag')
  await main.type('taskDetail.reason-optional', 'Too short')
  await main.click('taskDetail.submit')
  await see('⚑ FLAGGED')
  await main.click('taskDetail.on-close-2')

  // A 400 ends in `Fault` and leaves the retry to the user, while the 529 further down is asked
  // again without a click.
  vendors.anthropic.next({ status: 400, text: 'Not like this' })
  await dispatch(main, 'Sort the invoices')
  await see('Fault')
  vendors.anthropic.next('They are sorted.')
  await main.click('taskDetail.retry')
  await see('They are sorted.')
  await see('DONE')
  expect(await sheet.getByText('Fault').count()).toBe(0)
  await main.click('taskDetail.on-close-2')

  // With 28,000 characters, the answer is still being written when the task is aborted. What has
  // arrived by then has to stay readable under `VOID`.
  vendors.anthropic.next({ text: 'Dear customer '.repeat(2000), rate: 50 })
  await dispatch(main, 'Write to everyone')
  await see('Dear customer')
  await main.click('taskDetail.abort-task')
  await see('VOID')
  await see('Dear customer')
  // `VOID` in the sheet isn't enough: the vendor has to notice the end of the request as well.
  await expect.poll(() => vendors.anthropic.asked.at(-1)?.leftAt).toBeDefined()
  await main.click('taskDetail.on-close-2')

  vendors.anthropic.always({ status: 529, text: 'Overloaded' })
  await dispatch(main, 'Order lamps')
  await see('It is asked again until')
  await main.click('taskDetail.abort-task')
  await see('VOID')
  // Replaces the standing 529, since the vendors outlive this story.
  vendors.anthropic.always('Hello from anthropic.')
})

/** Starts an application with an agent, and with vendors that make pictures, speech and videos. */
async function startWithMedia(start: (options: Options) => Promise<App>) {
  serveMedia(vendors)
  const app = await start({ addresses: vendors.addresses })
  await hireAgent(await app.window())
  const main = await app.window()
  await main.page.evaluate(async () => {
    for (const vendor of ['openai', 'google'] as const) {
      const config = { vendor, name: vendor, type: 'cloud', defaultModel: '', enabled: true } as const
      await window.tavik.providers.add(config, 'key')
    }
  })
  return { app, main, sheet: main.page.getByRole('dialog', { name: 'Task' }) }
}

story('media are asked for one at a time, and can be aborted', async ({ start }) => {
  const { main, sheet } = await startWithMedia(start)
  await main.invoke('app.output-type', 'image')
  await dispatch(main, 'A red lamp')
  await sheet.getByRole('img', { name: 'Generated' }).waitFor()
  expect(await pasted(main)).toMatch(/^<img src=/)
  await main.click('taskDetail.on-close-2')
  // The chosen kind holds for one task and falls back to text, so the video has to be chosen anew
  // below.
  expect(await main.read('app.output-type')).toMatchObject({ value: 'text' })

  // A promise that never settles keeps the video pending, so the abort meets a request that is
  // still open.
  vendors.google.on('/v1beta/interactions', () => new Promise(() => {}))
  await main.invoke('app.output-type', 'video')
  await dispatch(main, 'Waves at sunset')
  await sheet.getByText('Asking gemini-omni').waitFor()
  await main.click('taskDetail.abort-task')
  await sheet.getByText('VOID').first().waitFor()
})

story('a draft that a restart interrupts is written again, and spoken once', async ({ start }) => {
  const { app, main, sheet } = await startWithMedia(start)
  // The answer stops after two words without coming to an end, so the kill finds the draft
  // unfinished.
  vendors.anthropic.next({ text: 'A lamp', ending: 'silence' })
  await main.invoke('app.output-type', 'audio')
  await main.type('app.dispatch-a-task-to-your-agents-shi', 'Praise the lamp')
  await main.click('app.draft-prompt')
  await main.page.getByRole('button', { name: 'Praise the lamp' }).first().click()
  await sheet.getByText('A lamp').waitFor()
  await app.kill()

  const again = await (await start({ home: app.home, addresses: vendors.addresses })).window()
  await again.page.getByRole('button', { name: 'Praise the lamp' }).first().click()
  await again.page.getByText('Task interrupted').first().waitFor()
  vendors.anthropic.next('This lamp never goes out.')
  await again.click('taskDetail.retry')
  await again.page.getByRole('dialog').getByText('This lamp never goes out.').waitFor()
  // Clicked twice on purpose. The check below allows a single speech request, and it has to carry
  // the rewritten draft, not `A lamp`.
  await again.control('taskDetail.generate').dblclick()
  await again.page.getByRole('dialog').getByText('Generated audio').first().waitFor()
  const spoken = vendors.openai.asked.filter(({ path }) => path.endsWith('/speech'))
  expect(spoken.map(({ body }) => body.input)).toEqual(['This lamp never goes out.'])

  // Its player has room for all buttons, also in a sheet that slides in.
  await again.click('taskDetail.on-close-2')
  await again.page.emulateMedia({ reducedMotion: 'no-preference' })
  // The interrupted draft has the same name, and can stand there before the recording does.
  await again.page.getByRole('button', { name: 'Praise the lamp' }).filter({ hasText: 'DONE' }).click()
  const player = again.page.locator('audio')
  // Clicks 59 pixels from the right edge, measured anew at each try because the sheet may still be
  // moving: with a width of 300, x is 241. The poll ends with the first click that mutes, so no
  // further one turns the sound on again.
  const mute = async () => {
    const { width = 0 } = (await player.boundingBox()) ?? {}
    await player.click({ position: { x: width - 59, y: 20 } })
    return player.evaluate((audio: HTMLAudioElement) => audio.muted)
  }
  await expect.poll(mute).toBe(true)
})

story('a result of a megabyte can be read to its last word', async ({ app }) => {
  const main = await app.window()
  const blocks = Array.from(
    { length: 20_000 },
    (_, at) => `Step ${at}:\n\n\`\`\`js\nconst a = ${at}\n\`\`\`\n\n`,
  ).join('')
  // One code block of 25,000 lines with 20 characters each, so half a million. The 20,000 short
  // steps add about 778,000, so the result is long both in one block and in the number of blocks.
  const program = `\`\`\`js\n${'const lamp = "warm"\n'.repeat(25_000)}\`\`\`\n\n`
  const id = await main.page.evaluate(async result => {
    const given = { workspaceId: 'ws-default', agentId: 'a', agentName: 'Ana', agentColor: '#fff' }
    const { id } = await window.tavik.tasks.create({ ...given, text: 'Write it all' })
    await window.tavik.tasks.update(id, { status: 'done', result })
    return id
  }, `${program}${blocks}**The last word**`)
  await main.invoke(`app.detail-task.${id}`)
  const sheet = main.page.getByRole('dialog', { name: 'Task' })
  await sheet.getByText('const lamp').first().waitFor()
  // Each of the 20,000 steps would need at least one element, so a count below 5,000 shows that
  // only a part of them is in the page.
  expect(await sheet.locator('*').count()).toBeLessThan(5000)
  await sheet.getByText('The last word').scrollIntoViewIfNeeded()
  // Asks for the formatted word; raw text with its stars wouldn't do.
  await sheet.locator('strong', { hasText: 'The last word' }).waitFor()
})
