import { readdirSync } from 'node:fs'
import { expect } from 'vitest'
import type { App } from './app.ts'
import { copyApplication } from './copyApplication.ts'
import { signIn } from './signIn.ts'
import { story } from './story.ts'
import { installTranscriber, speech } from './transcriber/index.ts'

async function enter(app: App) {
  const main = await app.window()
  await signIn(main)
  return main.page
}

const PATIENT = { timeout: 20_000 }

type Page = Awaited<ReturnType<typeof enter>>

const begin = (page: Page) => page.evaluate(() => window.tavik.meeting.start({ title: 'Plan' }))

const say = (page: Page, text: string) =>
  page.evaluate(wav => window.tavik.meeting.segment(wav, 1000, 2000), speech(text))

const lines = (page: Page) =>
  page.evaluate(async () => (await window.tavik.meeting.lines()).map(({ line }) => line))

story(
  'a meeting that is killed keeps every line that was shown, and the next one can begin',
  async ({ home, start }) => {
    const { main, resources } = copyApplication(home)
    const { behave } = installTranscriber(resources, home.inside('.config/DuvevOV'))
    const env = { TMPDIR: home.path }
    const app = await start({ home, main, env })
    const page = await enter(app)
    expect(await begin(page)).toEqual({ ok: true })
    await say(page, 'We move in May.')
    await say(page, 'Ada writes a letter.')
    await expect.poll(() => lines(page), PATIENT).toEqual(['We move in May.', 'Ada writes a letter.'])
    behave({ takesMs: 60_000 })
    await say(page, 'Nobody hears this.')
    const sound = () => readdirSync(home.path).filter(name => name.startsWith('tvk-meeting-seg-'))
    await expect.poll(sound, PATIENT).toHaveLength(1)
    await app.kill()

    const again = await enter(await start({ home, main, env }))
    const [meeting] = await again.evaluate(() => window.tavik.meeting.list())
    expect(meeting).toMatchObject({ status: 'aborted', endedAt: expect.any(String) })
    expect(sound()).toEqual([])
    expect(await begin(again)).toEqual({ ok: true })
  },
)

story(
  'who closes the window is asked about the meeting, and that then ends with it',
  async ({ home, start }) => {
    const { main, resources } = copyApplication(home)
    installTranscriber(resources, home.inside('.config/DuvevOV'))
    const app = await start({ home, main })
    const page = await enter(app)
    await begin(page)
    app.person.answer('dialog.showMessageBox', { response: 0 })
    await page.evaluate(() => void window.tavik.window.close())
    expect(await app.ended).toBe(0)
    const questions = app.person.notices.filter(({ kind }) => kind === 'dialog.showMessageBox')
    expect(questions).toMatchObject([
      { details: { detail: expect.stringContaining('The recording of “Plan”') } },
    ])
    expect(home.query('SELECT status FROM meetings')).toEqual([{ status: 'aborted' }])
  },
)
