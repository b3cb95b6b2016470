/*
 * Checks what agents can do to the computer outside the application: move the pointer, type into
 * another window and run commands. The stories run on a display that is started for this file, and
 * `hire` creates agents with full access to the applications named. Actions are requested through
 * `window.tavik`, while their effects are read elsewhere, such as in the other window's text or in
 * files on disk. Two stories start something long without awaiting it, cut it off and then check
 * that nothing goes on.
 */
import { existsSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, expect } from 'vitest'
import type { ControlRequest } from '../src/contract/index.ts'
import { startDisplay } from './display.ts'
import { storyWith } from './story.ts'
import type { AppWindow } from './window.ts'

const display = await startDisplay()
afterAll(display.end)

const story = storyWith(() => ({ env: { ...display.env, DUVEVOV_HEADLESS: '' } }))

/** Hires an agent that may use these applications without asking. */
const hire = ({ page }: AppWindow, apps: readonly string[]) =>
  page.evaluate(async bundleIds => {
    await window.tavik.governance.computerUse.setEnabled(true)
    const { agent } = await window.tavik.agents.create({
      workspaceId: 'ws-default',
      name: 'Ada',
      icon: '',
      color: '',
      appPermissions: bundleIds.map(bundleId => ({
        appId: bundleId,
        bundleId,
        appName: bundleId,
        appCategory: 'other',
        allowedActions: [],
        accessLevel: 'full',
        requiresApproval: false,
      })),
    })
    return agent.id
  }, apps)

story('the pointer test reaches the middle of the screen and puts the pointer back', async ({ app }) => {
  const main = await app.window()
  await main.click('app.openSettings')
  await main.invoke('settings.control')
  await main.click('settings.busy')
  const log = main.page.locator('pre')
  await log.getByText('INPUT DISPATCH: [').waitFor()
  // The middle of a screen of 1600 by 900 is at 800, 450. A delta of 0 means that the pointer was
  // seen exactly there.
  expect(await log.textContent()).toContain('"observed":{"x":800,"y":450},"deltaPx":0')
  await main.click('settings.close')
})

story('an agent types a long letter until the user presses Escape or comes back', async ({ app }) => {
  const main = await app.window()
  const agentId = await hire(main, ['notes'])
  const act = (actionType: string, params: ControlRequest['params']) =>
    main.page.evaluate(request => window.tavik.control.execute(request), {
      actionType,
      target: 'notes',
      agentId,
      workspaceId: 'ws-default',
      params,
    })
  // Gets the application out of the way, since it refuses to type while it is in front itself, as
  // the end of this story shows.
  await main.page.evaluate(() => window.tavik.window.minimize())
  // This window is opened last, so it lies on top.
  const other = await display.open(
    `<textarea style="position:fixed;inset:0;width:100%;height:100%"
      onkeydown="if (event.key === 'Escape') value += '[Escape]'"></textarea>`,
  )
  const written = () => other.page.locator('textarea').inputValue()
  // Eleven characters, 500 times, make 5,500. With the delay, this takes long enough to be
  // interrupted midway.
  const letter = { text: 'Dear Otto, '.repeat(500), delay: 20 }
  // Keys are lost until the window has the focus.
  const reach = async () => {
    expect(await act('click', { x: 300, y: 400 })).toMatchObject({ outcome: 'executed' })
    expect(await act('keyTap', { key: 'x' })).toMatchObject({ outcome: 'executed' })
    return written()
  }
  // Each attempt clicks and types again, so several letters may arrive. The checks below therefore
  // compare lengths with `before` and not with fixed numbers.
  await expect.poll(reach).toContain('x')
  await act('keyTap', { key: 'Escape' })
  await expect.poll(written).toContain('[Escape]')
  // The order matters: `app.activate` leaves the application in front, where typing is blocked
  // from the start, so it has to come last.
  const ends = [
    ['You ended this with Escape.', () => app.person.act('globalShortcut.press', { accelerator: 'Escape' })],
    ['DuvevOV came to the front', () => app.person.act('app.activate')],
  ] as const
  for (const [reason, end] of ends) {
    const before = (await written()).length
    const typing = act('type', letter)
    await expect.poll(async () => (await written()).length).toBeGreaterThan(before + 20)
    // The window has to answer while the agent is still typing. Otherwise, the letter would be complete below.
    await main.page.evaluate(() => window.tavik.agents.list('ws-default'))
    await end()
    expect(await typing).toMatchObject({ outcome: 'blocked', reason: expect.stringContaining(reason) })
    const { length } = await written()
    // A key that was still on its way would arrive during this pause and change the length.
    await sleep(300)
    expect((await written()).length).toBe(length)
    expect(length - before).toBeLessThan(letter.text.length)
  }
  expect(await act('type', letter)).toMatchObject({
    reason: expect.stringContaining('DuvevOV itself is in front'),
  })
  await other.close()
})

story('an approved command that a crash cuts off neither runs on nor again', async ({ start, home }) => {
  const app = await start({ home })
  const main = await app.window()
  const agentId = await hire(main, ['com.apple.Terminal'])
  const done = home.inside('done')
  const request = {
    agentId,
    workspaceId: 'ws-default',
    command: `touch ${home.inside('begun')}; sleep 3; touch ${done}`,
    cwd: home.inside('.'),
  }
  // This only files the request. The command runs once `approve` is called with the same request
  // and its audit id.
  const { auditId } = await main.page.evaluate(asked => window.tavik.terminal.run(asked), request)
  const approve = ({ page }: AppWindow) =>
    page.evaluate(([asked, id]) => window.tavik.terminal.approve(asked, id), [request, auditId] as const)
  app.person.answer('dialog.showMessageBox', { response: 0, checkboxChecked: false })
  // The kill breaks off this call, so its rejection is expected. Without the `catch`, it would
  // count as an unhandled error.
  const cut = approve(main).catch(() => {})
  await expect.poll(() => existsSync(home.inside('begun'))).toBe(true)
  await app.kill()
  await cut

  const again = await (await start({ home })).window()
  expect(await approve(again)).toMatchObject({ outcome: 'blocked' })
  // As long as the command's own `sleep 3`: a shell that had outlived the kill would have created
  // `done` by now.
  await sleep(3000)
  expect(existsSync(done)).toBe(false)
})

story('the way through a debugging port doesn’t lead into our own windows', async ({ app }) => {
  const main = await app.window()
  expect(await main.page.evaluate(port => window.tavik.control.cdpStatus(port), app.port)).toMatchObject({
    reachable: false,
    tabs: [],
  })
})
