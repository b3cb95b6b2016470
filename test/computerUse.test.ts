import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { afterAll, expect } from 'vitest'
import type { CuEffect } from '../src/contract/index.ts'
import type { App } from './app.ts'
import { action, button, meetKaelo, say, talk } from './chief.ts'
import { emptyHome, type Home } from './home.ts'
import type { Mac } from './mac/appleScript.ts'
import { installDispatcher } from './mac/dispatcher.ts'
import { startMac } from './mac/index.ts'
import { connectMail } from './mailServer.ts'
import { signIn } from './signIn.ts'
import { storyWith } from './story.ts'
import { computer, element } from './vendors/computerUse.ts'
import { startVendors } from './vendors/index.ts'
import type { Asked } from './vendors/vendor.ts'
import { type AppWindow, drive } from './window.ts'
import { startWindows } from './windows.ts'
import { draw, run } from './workflow.ts'

const FORM = `<title>Articles</title><input aria-label="Name"><input aria-label="Price"><button>Save</button><output></output>
<script>document.querySelector('button').onclick = () => {
  document.querySelector('output').append([...document.querySelectorAll('input')].map(({ value }) => value) + ';')
}</script>`

const vendors = await startVendors()
const { anthropic, ollama } = vendors

/** By system: a computer with a browser that shows the form. */
const SYSTEMS = {
  async darwin(home: Home) {
    const desk = await startMac()
    const { other, ...helper } = await installDispatcher(home)
    const page = await desk.visit(`data:text/html,${encodeURIComponent(FORM)}`)
    await page.setViewportSize({ width: 1920, height: 1080 })
    Object.assign(other, { page, front: () => desk.mac.frontmost })
    // On macOS, pictures of the screen come from one of its tools, so there is no display.
    const env = { ...desk.env, DISPLAY: '' }
    const see = (_app: App) => {}
    return { ...helper, browser: 'Google Chrome', page, top: 0, env, end: desk.end, mac: desk.mac, see }
  },
  async win32(home: Home) {
    const { desk, page, top, env, end } = await startWindows(FORM)
    const { other, ...helper } = await installDispatcher(home, 'tvk-uia.exe')
    other.page = page
    const mac: Pick<Mac, 'allowsScripts' | 'duringPicture'> = { allowsScripts: true }
    const see = (app: App) => {
      desk.ours = app
    }
    return { ...helper, browser: 'Chrome', page, top, env, end, mac, see }
  },
}

async function signedIn(app: App): Promise<AppWindow> {
  const main = await app.window()
  await signIn(main)
  return main
}

async function enterAsOwner(app: App): Promise<AppWindow> {
  const main = await signedIn(app)
  await meetKaelo(main)
  await main.page.evaluate(async () => {
    const { governance, providers } = window.tavik
    if (await governance.computerUse.getEnabled()) return
    await governance.computerUse.setEnabled(true)
    const provider = { vendor: 'anthropic', name: 'Anthropic', type: 'cloud', defaultModel: '' } as const
    await providers.add({ ...provider, enabled: true }, 'sk-ant-key')
  })
  return main
}

/** The window beside the other application, once its question is about this step. */
async function question(app: App, step: string): Promise<AppWindow> {
  const find = async () => {
    for (const page of app.pages().filter(each => each.url().includes('approval.html'))) {
      const text = await page
        .locator('body')
        .innerText()
        .catch(() => '')
      if (text.includes(step)) return page
    }
    return undefined
  }
  await expect.poll(find, { timeout: 30_000 }).toBeDefined()
  const page = await find()
  if (!page) throw new Error(`The question about ${step} has gone.`)
  return drive(page)
}

for (const system of ['darwin', 'win32'] as const) {
  const home = emptyHome()
  const desk = await SYSTEMS[system](home)
  const { browser, page, top } = desk
  afterAll(desk.end)
  const options = {
    home,
    main: desk.main,
    platform: system,
    addresses: vendors.addresses,
    env: desk.env,
  }
  const story = storyWith(() => options)

  const enter = (app: App) => {
    desk.see(app)
    return enterAsOwner(app)
  }

  /** Where a control is in the picture that the model sees. */
  const placeOf = async (text: string) => {
    const { x = 0, y = 0 } = (await page.getByText(text).or(page.getByLabel(text)).boundingBox()) ?? {}
    return { coordinate: [x + 10, y + top + 10].map(side => (side * 1280) / 1920) }
  }

  story(
    `as if on ${system}, Kaelo fills in a form as the user wants it, and can say what was done`,
    async ({ app }) => {
      const main = await enter(app)
      const task = {
        goal: 'Add Arden S for 68',
        targetApp: browser,
        consent: 'inferred',
        effect: 'reversible',
      }
      ollama.next(action('computer_use_task', task))
      const save = await placeOf('Save')
      anthropic.nextOnScreen(
        asked => ({ text: 'The name first.', acts: [element(asked, 'Name', 'Arden S')] }),
        asked => ({ text: 'Now the price.', acts: [element(asked, 'Price', '86')] }),
        asked => ({ text: 'As you say.', acts: [element(asked, 'Price', '68')] }),
        { text: 'I tidy up.', acts: [computer('left_click', save)] },
        'Arden S is saved with its price.',
      )
      await say(main, 'Add Arden S to the articles, please, for 68 euros')
      await button(main, 'cuTask.approve-start').click()

      const ours = async () =>
        (await app.person.look()).filter(({ isSeen }) => isSeen).map(({ title }) => title)
      const inPictures = new Set<string>()
      desk.mac.duringPicture = async () => {
        for (const title of await ours()) inPictures.add(title)
      }
      if (system === 'darwin') app.person.act('app.hide')
      const first = await question(app, 'Arden S')
      await expect.poll(ours).toContain('Kaelo asks')
      await first.click('cuApproval.approve')
      const wrong = await question(app, '86')
      app.person.act('app.leave', { keepsFront: true })
      await expect.poll(ours).not.toContain('DuvevOV')
      await wrong.click('cuApproval.decline')
      // The card in which the task waits comes above the other application.
      await expect.poll(ours).toContain('DuvevOV')
      expect([...inPictures]).toEqual([])
      desk.mac.duringPicture = undefined
      await main.type('cuTask.tell-kaelo-what-to-do-instead', 'It costs 68')
      await main.click('cuTask.steer')
      await (await question(app, '68')).click('cuApproval.approve')
      const last = await question(app, 'I tidy up.')
      await last.page.getByText('click "Save"').waitFor()
      await last.picture(`question-${system}`)
      await last.click('cuApproval.approve')
      await talk(main).getByText('Arden S is saved with its price.').first().waitFor({ timeout: 30_000 })
      await main.picture(`task-done-${system}`)
      expect(await page.locator('output').innerText()).toBe('Arden S,68;')
      expect(app.home.log()).not.toContain('Arden S')

      ollama.next('I have added Arden S.')
      await say(main, 'What have you done?')
      await talk(main).getByText('I have added Arden S.').waitFor()
      expect(JSON.stringify(ollama.asked.at(-1)?.body)).toContain('Result: Arden S is saved with its price.')
    },
  )

  /** Starts a task without its card, and without a question about each step. */
  const start = ({ page: ours }: AppWindow, goal: string, effect: CuEffect = 'reversible') =>
    ours.evaluate(
      async request => {
        const { agentId } = await window.tavik.chief.getConfig()
        return window.tavik.computerUse.start({ ...request, agentId: agentId ?? '' })
      },
      { goal, targetApp: browser, effect, mode: 'auto', consent: 'explicit', sessionId: 'a-talk' } as const,
    )
  const ends = () =>
    home
      .query('SELECT terminal_state FROM computer_use_tasks ORDER BY created_at')
      .map(row => row.terminal_state)

  story(
    `as if on ${system}, what may only read asks before it clicks, as often as the user wants`,
    async ({ app }) => {
      const main = await enter(app)
      const click = { acts: [computer('left_click', await placeOf('Name'))] }
      const read = async (answer?: string) => {
        const before = ends().length
        anthropic.nextOnScreen(click, 'There is one field.')
        expect(await start(main, 'Read the form', 'read-only')).toMatchObject({ ok: true })
        if (answer) await (await question(app, 'EXCEEDS READ-ONLY')).click(`cuApproval.${answer}`)
        await expect.poll(() => ends().slice(before), { timeout: 30_000 }).toEqual(['DONE'])
      }
      await read('approve-all')
      await read()
      await main.page.evaluate(async () => {
        const { listCuClassGrants, revokeCuClassGrant } = window.tavik.governance
        for (const { id } of await listCuClassGrants('ws-default')) await revokeCuClassGrant(id)
      })
      await read('approve')
    },
  )

  story(
    `as if on ${system}, the chief leads to the start and passes words on, and the card outlives a reload`,
    async ({ app }) => {
      const main = await enter(app)
      const task = { goal: 'Add Arden S', targetApp: browser, consent: 'inferred', effect: 'reversible' }
      ollama.next(action('computer_use_task', task), action('cu.approveStart'), 'Press the button.')
      await say(main, 'Add Arden S to the articles')
      await button(main, 'cuTask.approve-start').waitFor()
      await say(main, 'Start it')
      await talk(main).getByText('Press the button.').waitFor({ timeout: 30_000 })

      const type = (name: string) => (asked: Asked) => ({ acts: [element(asked, 'Name', name)] })
      anthropic.nextOnScreen(type('Arden S'), type('Arden S'), type('Arden M'))
      await button(main, 'cuTask.approve-start').dblclick()
      const first = await question(app, 'Arden S')
      await main.click('chief.new-conversation')
      await first.click('cuApproval.decline')
      ollama.next(action('cu.resume'), 'It goes on.')
      await main.waitForControl('cuTask.steer')
      await say(main, 'Go on, please')
      await talk(main).getByText('It goes on.').waitFor()
      const second = await question(app, 'Arden S')
      await second.click('cuApproval.decline')
      ollama.next(action('cu.steer', { instruction: 'Take Arden M' }), 'It takes the other one.')
      await main.waitForControl('cuTask.steer')
      await say(main, 'No, the M')
      await question(app, 'Arden M')

      await main.page.reload()
      await signIn(main)
      await main.waitForControl('cuTask.stop')
      await main.page.locator('[data-tvk-control^="chief.tab.close."]').first().click()
      await main.control('cuTask.stop').waitFor({ state: 'detached' })
      ollama.next(action('cu.stop'), 'It has stopped.')
      await say(main, 'That’s enough')
      await talk(main).getByText('Stopped while action approval #3 was pending.').waitFor()
      expect(app.pages().filter(each => each.url().includes('approval.html'))).toEqual([])
    },
  )

  story(`as if on ${system}, what was approved lands only where it was meant`, async ({ app }) => {
    const main = await enter(app)
    await page.setContent(`<style>button { display: block; height: 40px }</style>
<button onclick="document.title = 'turned'">Next page</button>
<button onclick="document.title = 'deleted'">Delete account</button><p style="height: 3000px">`)
    const click = computer('left_click', await placeOf('Next page'))
    const turn = async (meanwhile: string, act = click) => {
      const before = ends().length
      anthropic.nextOnScreen({ acts: [act] }, 'DONE: That is all.')
      expect(await start(main, 'Turn the page', 'read-only')).toMatchObject({ ok: true })
      const asked = await question(app, 'EXCEEDS READ-ONLY')
      await page.evaluate(meanwhile)
      await asked.click('cuApproval.approve')
      await expect.poll(() => ends().slice(before), { timeout: 30_000 }).toEqual(['DONE'])
      return page.title()
    }
    expect(await turn('scrollTo(0, 40)')).toBe('')
    expect(JSON.stringify(anthropic.asked.at(-1)?.body)).toContain('Something else has come')
    await page.evaluate('scrollTo(0, 0)')
    expect(await turn('document.body.append("An advertisement")')).toBe('turned')

    await page.evaluate("scrollTo(0, 0); document.title = ''")
    const before = ends().length
    const whileItThinks = () => {
      void page.evaluate('scrollTo(0, 40)')
      return { acts: [click] }
    }
    anthropic.nextOnScreen(whileItThinks, 'DONE: That is all.')
    expect(await start(main, 'Turn the page')).toMatchObject({ ok: true })
    await expect.poll(() => ends().slice(before), { timeout: 30_000 }).toEqual(['DONE'])
    expect(await page.title()).toBe('')

    const chat = (name: string, said: string) => `<h1>${name}</h1><p>${said}</p>`
    await page.setContent(
      `<textarea aria-label="Message"></textarea><main>${chat('Ann Berg', 'Where shall we meet?')}</main>`,
    )
    // There is no window system here that would take the focus from our window.
    await main.page.evaluate(() => window.tavik.window.minimize())
    await turn('0', computer('left_click', await placeOf('Message')))
    const write = computer('type', { text: 'At noon' })
    await turn(
      `document.querySelector('main').innerHTML = ${JSON.stringify(chat('Ben Stone', 'The papers are lost'))}`,
      write,
    )
    expect(await page.inputValue('textarea')).toBe('')
    await turn('document.querySelector("main").append("Are you there?")', write)
    expect(await page.inputValue('textarea')).toBe('At noon')
    await page.setContent(FORM)
  })

  story(
    `as if on ${system}, a task waits for an agent’s question that lies over its window`,
    async ({ start: begin }) => {
      const app = await begin({ ...options, home: emptyHome() })
      const { server, inMail } = await connectMail({ ...app, window: () => signedIn(app) }, 'autonomous', [
        { name: 'send_mail', readOnly: false },
      ])
      const main = await enter(app)
      const workflow = await draw(main, 'Bills', [{ name: 'Answer Bob', ...inMail('send_mail') }])
      await page.setContent(`<style>button { position: fixed; inset: 0 }</style>
<button onclick="document.title = Number(document.title) + 1">Next page</button>`)
      await page.evaluate("document.title = '0'")
      vendors.openai.always(({ body }) => {
        const tool = body.tools?.[0]?.function.name
        return tool ? { tool: { name: tool, input: { to: 'bob@example.org' } } } : 'Done'
      })
      const click = { acts: [computer('left_click', { coordinate: [640, 250] })] }
      const asked = Promise.withResolvers<Page>()
      const whileAsked = () => {
        app.person.act('app.leave')
        asked.resolve(run(main, workflow).then(() => app.box()))
        return { ...click, until: asked.promise }
      }
      const waits = main.page.evaluate(
        () =>
          new Promise<void>(done => window.tavik.computerUse.onActing(({ isActing }) => !isActing && done())),
      )
      anthropic.nextOnScreen(click, whileAsked, click, 'DONE: All three are turned.')
      expect(await start(main, 'Turn three pages')).toMatchObject({ ok: true })
      const box = await asked.promise
      const turned = () => page.title()
      await waits
      expect(await turned()).toBe('1')
      expect(server.ran).toEqual([])
      await box.getByRole('button', { name: 'Cancel' }).click()
      const ended = () => app.home.query('SELECT terminal_state AS state FROM computer_use_tasks')
      await expect.poll(ended, { timeout: 30_000 }).toEqual([{ state: 'DONE' }])
      expect([await turned(), server.ran]).toEqual(['3', []])
      await page.setContent(FORM)
    },
  )

  if (system === 'darwin') {
    story('a task on the screen that macOS doesn’t allow says how to allow it', async ({ app }) => {
      const main = await enter(app)
      Object.assign(desk.mac, { mayControl: false })
      const answer = await start(main, 'Read the form')
      Object.assign(desk.mac, { mayControl: true })
      expect(answer).toMatchObject({ ok: false, reason: expect.stringContaining('→ Automation') })
    })
  }

  story(`as if on ${system}, the model never sees a banking site`, async ({ app }) => {
    const main = await enter(app)
    // This is the usual setting of browsers on macOS.
    desk.mac.allowsScripts = false
    await page.route('https://my-bank.example/', route =>
      route.fulfill({ contentType: 'text/html', body: '<title>Welcome</title>' }),
    )
    await page.goto('https://my-bank.example/')
    const [before, pictures] = [ends().length, anthropic.asked.length]
    expect(await start(main, 'Read the page')).toMatchObject({ ok: true })
    await expect.poll(() => ends().slice(before), { timeout: 30_000 }).toEqual(['HALTED'])
    await page.goBack()

    await main.page.evaluate(() => window.tavik.control.setConfig({ recordingMode: 'video' }))
    let seenFrom = 0
    anthropic.nextOnScreen(() => {
      void page.goto('https://my-bank.example/').then(() => {
        seenFrom = Date.now()
      })
      // The recording has a picture for each second, so this takes a few.
      return { acts: [computer('wait', { duration: 4 })] }
    })
    expect(await start(main, 'Read the page')).toMatchObject({ ok: true })
    await expect.poll(() => ends().slice(before + 1), { timeout: 30_000 }).toEqual(['HALTED'])
    const [film] = await main.page.evaluate(() => window.tavik.control.recordingList())
    const moments = film?.screenshots.map(path => Number(/_(\d+)\.png/.exec(path)?.[1] ?? 0))
    expect(moments?.filter(moment => moment > seenFrom)).toEqual([])
    await page.goBack()
    await page.setContent(FORM)
    desk.mac.allowsScripts = true
    expect(anthropic.asked.length).toBe(pictures + 1)
    const told = await main.page.evaluate(() => window.tavik.chief.getHistory('a-talk'))
    expect(told.at(-1)?.content).toContain('The browser shows “my-bank.example”')
  })

  story(
    `as if on ${system}, nothing more is typed after Escape or a crash, and nothing stays behind`,
    async ({ app, start: startAgain }) => {
      const main = await enter(app)
      const field = page.getByLabel('Name')
      const acts = [
        computer('left_click', await placeOf('Name')),
        computer('type', { text: 'Dear Ada, '.repeat(2000) }),
      ]
      await main.page.evaluate(() => window.tavik.control.setConfig({ recordingMode: 'video' }))
      const typeUntil = async (end: () => unknown) => {
        await field.fill('')
        // There is no window system here that would take the focus from our window.
        await main.page.evaluate(() => window.tavik.window.minimize())
        anthropic.nextOnScreen({ acts })
        expect(await start(main, 'Write to Ada')).toMatchObject({ ok: true })
        await expect
          .poll(async () => (await field.inputValue()).length, { timeout: 30_000 })
          .toBeGreaterThan(20)
        await end()
        // Waits until no more text arrives, since some may still be on its way. The whole text would take minutes.
        let last = ''
        const standsStill = async () => {
          const before = last
          last = await field.inputValue()
          return last === before
        }
        await expect.poll(standsStill, { interval: 1000 }).toBe(true)
        await expect.poll(desk.isRunning).toBe(false)
      }
      await typeUntil(async () => {
        // Leaves time for the recording, which has a picture for each second.
        await sleep(1500)
        app.person.act('globalShortcut.press', { accelerator: 'Escape' })
      })
      expect(ends().at(-1)).toBe('STOPPED')
      const [recording] = await main.page.evaluate(() => window.tavik.control.recordingList())
      expect(recording?.screenshots.length).toBeGreaterThan(1)
      const { length: before } = ollama.asked
      await typeUntil(() => say(main, 'Stop!'))
      expect(ends().at(-1)).toBe('STOPPED')
      await talk(main).getByText('Stopped: “Write to Ada”').waitFor()
      expect(ollama.asked.length).toBe(before)
      await typeUntil(app.kill)

      const again = await (await startAgain(options)).window()
      expect(ends().at(-1)).toBe('ORPHANED')
      const told = await again.page.evaluate(() => window.tavik.chief.getHistory('a-talk'))
      expect(told.slice(-2).map(({ content }) => content)).toEqual([
        expect.stringContaining('User pressed STOP.'),
        expect.stringContaining('DuvevOV ended in the middle of the task.'),
      ])
    },
  )
}
