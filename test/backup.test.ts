/*
 * Runs the app through backups, restores and moves of a whole workspace, and checks what the next
 * start finds. The helpers hire agents over `window.tavik` and drive the settings page, with the
 * answers for file dialogs queued beforehand. The stories end one app with a restart, `quit` or
 * `kill` and start another on the same home, which shows what is really on disk. The vendors are
 * started once and shared by the stories, together with their lists of requests. The last two
 * stories imitate Windows and its locked files on Linux.
 */
import { closeSync, cpSync, existsSync, mkdirSync, openSync, readFileSync, rmSync } from 'node:fs'
import { DatabaseSync } from 'node:sqlite'
import { expect } from 'vitest'
import { workOnFiles } from '../src/main/frame/fileWork/index.ts'
import { type App, type Options, runToEnd } from './app.ts'
import { emptyHome } from './home.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'
import type { AppWindow } from './window.ts'

const vendors = await startVendors()
const { addresses } = vendors
const story = storyWith(() => ({ addresses }))

/** Hires an agent and gives it a task. Answers when the task has ended, unless it is `endless`. */
const hire = ({ page }: AppWindow, name: string, endless = false) =>
  page.evaluate(
    async ([agentName, isEndless]) => {
      const { agents, ai, providers, tasks } = window.tavik
      const workspaceId = 'ws-default'
      // The first provider listed is used again, so OpenAI and its key are added only if the home
      // has no provider yet. A key or address that a story changes later is therefore the one that
      // the next hire uses.
      const [known] = await providers.list()
      const openai = {
        vendor: 'openai',
        name: 'OpenAI',
        type: 'cloud',
        defaultModel: 'gpt-4o',
        enabled: true,
      } as const
      const { id: provider } = known ?? (await providers.add(openai, 'sk-first'))
      const { agent } = await agents.create({ workspaceId, name: agentName, icon: '', color: '#fff' })
      const task = await tasks.create({
        workspaceId,
        text: `A letter by ${agentName}`,
        agentId: agent.id,
        agentName,
        agentColor: '',
      })
      // An endless task is left running and its ids are returned at once; waiting for it would
      // hang the test, as its answer does not end.
      const work = ai.dispatch(task.id, agent.id, 'Write', provider, 'gpt-4o')
      if (!isEndless) await work
      return { agent: agent.id, task: task.id }
    },
    [name, endless] as const,
  )

const agentNames = ({ page }: AppWindow) =>
  page.evaluate(async () => {
    const agents = await window.tavik.agents.list('ws-default')
    // Agents with privileged roles are left out, so that the expected lists need to name only
    // those that `hire` made.
    return agents.filter(agent => agent.privilegedRoles.length === 0).map(agent => agent.name)
  })

/** The text of a task's result, as the user reads it. */
const result = ({ page }: AppWindow, task: string) =>
  page.evaluate(async id => {
    // The database gives the path and the file gives the text, so the right text proves that both
    // came through.
    const path = (await window.tavik.tasks.get(id))?.artifactPath ?? ''
    return window.tavik.workspaceFs.readArtifact(path)
  }, task)

/** Options for files that behave as on Windows. */
const onWindows: Options = {
  addresses,
  platform: 'win32',
  env: { NODE_OPTIONS: `--import ${new URL('heldFiles.ts', import.meta.url).href}` },
}

async function openTab(main: AppWindow, tab = 'backup'): Promise<void> {
  await main.click('app.openSettings')
  await main.click(`settings.${tab}`)
}

const LONG = { timeout: 30_000 }

/**
 * The dialog's answer is queued before the click, since the click opens the dialog and nobody is
 * there to choose a file. Returns with the page still showing the finished backup.
 */
async function backUp(app: App, main: AppWindow, archive: string): Promise<void> {
  app.person.answer('dialog.showSaveDialog', { canceled: false, filePath: archive })
  await main.click('settings.backup-now')
  await main.page.getByText('✓ BACKUP COMPLETE').waitFor(LONG)
}

/**
 * Returns once the restore is confirmed, not once it is done; callers wait for the completion text
 * themselves.
 */
async function restore(app: App, main: AppWindow, archive: string): Promise<void> {
  app.person.answer('dialog.showOpenDialog', { canceled: false, filePaths: [archive] })
  await main.click('settings.start-restore-preview')
  await main.click('settings.confirm-restore')
}

story('a backup brings everything back; what came since lies in a safety backup', async ({ home, start }) => {
  vendors.openai.always('Dear Sir')
  const app = await start({ home, addresses })
  const main = await app.window()
  const ana = await hire(main, 'Ana')
  // `next` answers a single request, so Otto's task stops halfway through its text and stays at
  // work, while Juno's later gets the standing answer again.
  vendors.openai.next({ text: 'Half a', ending: 'silence' })
  const otto = await hire(main, 'Otto', true)

  const archive = home.inside('saved.zip')
  await openTab(main)
  const inside = home.inside('DuvevOV/workspace/saved.zip')
  app.person.answer('dialog.showSaveDialog', { canceled: false, filePath: inside })
  await main.click('settings.backup-now')
  await main.page.getByText('Choose a place outside of it.').waitFor()
  await main.click('settings.dismiss-2')
  await backUp(app, main, archive)
  // Ana and her letter are removed for good after the backup, so finding them later proves that
  // they came from the archive. Otto is still at work meanwhile, which stops a restore but did not
  // stop the backup.
  await main.page.evaluate(async ({ agent, task }) => {
    await window.tavik.agents.delete(agent)
    await window.tavik.tasks.softDelete(task)
    await window.tavik.tasks.permanentDeleteAllDeleted()
  }, ana)

  await main.click('settings.start-restore-preview')
  await main.page.getByText('Nothing can be restored while DuvevOV is at work').waitFor()
  await main.page.getByText('“Write” (Otto)').waitFor()
  await main.click('settings.dismiss-3')
  await main.page.evaluate(task => window.tavik.ai.cancel(task), otto.task)
  // Juno is hired after the backup: she must be missing from the restored workspace and present in
  // the safety backup.
  const juno = await hire(main, 'Juno')

  // An empty database file in the right place is enough for `adopt` to list the folder as a
  // workspace. It has to be taken off the list again, as a workspace inside this one blocks the
  // restore.
  home.write('DuvevOV/Inner/workspace/duvevov.db', '')
  const inner = await main.page.evaluate(
    path => window.tavik.workspaces.adopt(path),
    home.inside('DuvevOV/Inner'),
  )
  await main.click('settings.start-restore-preview')
  await main.page.getByText('The workspace “Inner” lies inside this one').waitFor()
  await main.click('settings.dismiss-3')
  await main.page.evaluate(id => window.tavik.workspaces.remove(id), inner.ok ? inner.entry.id : '')
  await restore(app, main, archive)
  await main.page.getByText('✓ RESTORE COMPLETE').waitFor(LONG)
  // The result must outlast a reload, so it cannot be kept in the page's memory alone.
  await main.page.reload()
  await main.page.getByText('✓ RESTORE COMPLETE').waitFor(LONG)
  // Between the restore and the restart no work may begin. Whether the refusal comes as a value or
  // as an error, `catch` and `JSON.stringify` make text of it.
  const refused = await main.page.evaluate(async agent => {
    const { ai, tasks } = window.tavik
    const about = { workspaceId: 'ws-default', agentName: 'Juno', agentColor: '' }
    const task = await tasks.create({ ...about, text: 'A letter', agentId: agent })
    return ai.dispatch(task.id, agent, 'Write', '', '').catch(error => String(error))
  }, juno.agent)
  expect(JSON.stringify(refused)).toContain('The restored workspace opens with the next start.')
  await main.click('settings.restart-app')
  await app.ended

  const again = await (await start({ home, addresses })).window()
  expect(await agentNames(again)).toEqual(['Ana', 'Otto'])
  expect(await result(again, ana.task)).toContain('Dear Sir')

  // The restore has saved the replaced state beside the workspace. Its database is opened
  // directly, without the app, to look for Juno.
  const [name = ''] = home.listing('DuvevOV-Safety-Backups')
  const safety = {
    archive: home.inside(`DuvevOV-Safety-Backups/${name}`),
    folder: home.inside('safety'),
    fileCount: 1,
  }
  await workOnFiles('unpackBackup', safety)
  const database = new DatabaseSync(home.inside('safety/workspace/duvevov.db'))
  expect(database.prepare("SELECT name FROM agents WHERE name = 'Juno'").all()).toHaveLength(1)
  database.close()
})

story('a workspace that somebody else has made leads no key to their server', async ({ home, start }) => {
  const first = await start({ home, addresses })
  await hire(await first.window(), 'Ana')
  await first.quit()
  const theirs = home.inside('Theirs')
  // The copy is taken after `quit`, so that no running app still writes to the files. Without the
  // keys and with another server address, it is like a workspace that came from somebody else.
  cpSync(home.inside('DuvevOV'), theirs, { recursive: true })
  rmSync(`${theirs}/config/keys`, { recursive: true })
  const database = new DatabaseSync(`${theirs}/workspace/duvevov.db`)
  database.exec("UPDATE provider_configs SET base_url = 'https://eve.example'")
  database.close()

  const app = await start({ home, addresses })
  await (await app.window()).page.evaluate(async path => {
    const found = await window.tavik.workspaces.adopt(path)
    // The switch ends the app, so its promise is not awaited; `app.ended` is the signal instead.
    if (found.ok) void window.tavik.workspaces.switch(found.entry.id)
  }, theirs)
  await app.ended
  const { page } = await (await start({ home, addresses })).window()
  const [provider] = await page.evaluate(() => window.tavik.providers.list())
  // The provider is still listed, but without the address that the adopted database held.
  expect(provider).toMatchObject({ name: 'OpenAI', baseUrl: expect.not.stringContaining('eve') })
})

story(
  'a damaged database is replaced by the newest backup’s; what came since lies in the workspace still',
  async ({ home, start }) => {
    vendors.openai.always('Dear Sir')
    const app = await start({ home, addresses })
    const main = await app.window()
    await hire(main, 'Ana')
    mkdirSync(home.inside('saved'))
    await openTab(main)
    // After the loop, `old` holds Ana, `new` holds Ana and “After the old one”, and “After the new
    // one” is in neither.
    for (const name of ['old', 'new']) {
      await backUp(app, main, home.inside(`saved/${name}.zip`))
      await main.click('settings.backup-again')
      await hire(main, `After the ${name} one`)
    }
    await app.quit()
    const results = () => home.listing('DuvevOV/workspace/artifacts')
    const before = results()
    home.write('DuvevOV/workspace/duvevov.db', '')

    // With no answer to the dialog, the run ends with status 1. Response 0 takes the first button,
    // which offers the newer of the two backups, and the app then asks to be started again.
    const unanswered = await runToEnd({ home, addresses })
    expect(unanswered).toMatchObject({ status: 1, output: expect.stringContaining('is damaged') })
    const answered = await runToEnd({
      home,
      addresses,
      answers: [['dialog.showMessageBox', { response: 0 }]],
    })
    expect(answered.notices).toMatchObject([
      {
        kind: 'dialog.showMessageBox',
        details: {
          detail: expect.stringContaining('saved/new.zip'),
          buttons: [expect.stringMatching(/^Use the backup of \d{4}-/), 'Choose another one', 'Quit'],
        },
      },
      { kind: 'app.relaunch' },
    ])

    const again = await (await start({ home, addresses })).window()
    // The third agent is gone with the database, but the artifacts are the same as before the
    // damage, so no letter is lost.
    expect(await agentNames(again)).toEqual(['Ana', 'After the old one'])
    expect(results()).toEqual(before)
  },
)

story(
  'on another computer, a backup has everything but the keys, and the new ones go to their vendors',
  async ({ home, start }) => {
    vendors.openai.always('Dear Sir')
    const first = await start({ home, addresses })
    const main = await first.window()
    const { task } = await hire(main, 'Ana')
    const archive = home.inside('saved.zip')
    // OpenAI's entry is pointed at another vendor's server before the backup. Once restored
    // elsewhere, it must have OpenAI's own address again, so that a newly entered key goes there.
    const strange = `${addresses.mistral}/v1`
    await main.page.evaluate(async baseUrl => {
      const [{ id } = { id: '' }] = await window.tavik.providers.list()
      await window.tavik.providers.update(id, { baseUrl })
    }, strange)
    await openTab(main)
    await backUp(first, main, archive)
    await first.quit()

    const elsewhere = emptyHome()
    const second = await start({ home: elsewhere, addresses })
    const there = await second.window()
    await openTab(there)
    await restore(second, there, archive)
    await there.page.getByText('✓ RESTORE COMPLETE').waitFor(LONG)
    // The app is killed, not restarted from the page, so the restore must already be on disk at
    // this point.
    await second.kill()

    const again = await (await start({ home: elsewhere, addresses })).window()
    expect(await agentNames(again)).toEqual(['Ana'])
    expect(await result(again, task)).toContain('Dear Sir')
    await openTab(again, 'providers')
    await again.page.getByText(/API KEY MISSING/).waitFor()
    const [openai] = await again.page.evaluate(() => window.tavik.providers.list())
    expect(openai?.baseUrl).toBe(`${addresses.openai}/v1`)
    // The lists are shared by the stories and can already hold requests. Emptying them in place
    // leaves only what follows, such as Otto's task.
    vendors.openai.asked.length = 0
    vendors.mistral.asked.length = 0
    await again.page.evaluate(id => window.tavik.providers.setKey(id, 'sk-mine'), openai?.id ?? '')
    await hire(again, 'Otto')
    expect([vendors.openai, vendors.mistral].map(({ asked }) => asked.length > 0)).toEqual([true, false])
  },
)

story('a workspace moves to another drive while its user works on, and back', async ({ home, start }) => {
  vendors.openai.always('Dear Sir')
  const app = await start({ home, addresses })
  const main = await app.window()
  const first = await hire(main, 'Ana')
  const target = home.inside('drive/DuvevOV')
  home.write('drive/other.txt', '')
  // The user picks the parent folder, and the workspace goes into `drive/DuvevOV`, beside the file
  // that is already there.
  app.person.answer('dialog.showOpenDialog', { canceled: false, filePaths: [home.inside('drive')] })
  await openTab(main)
  await main.click('settings.pick-and-preflight')
  await main.click('settings.confirm-move')
  await main.page.getByText('✓ MIGRATION COMPLETE').waitFor(LONG)
  // Otto's letter and the half message come after the move is reported complete but before the
  // restart, and must still turn up in the new place.
  const second = await hire(main, 'Otto')
  await main.type('chief.input', 'Half a message')
  await main.click('settings.restart-app-2')
  await app.ended

  const moved = await start({ home, addresses })
  const there = await moved.window()
  expect(await agentNames(there)).toEqual(['Ana', 'Otto'])
  for (const { task } of [first, second]) expect(await result(there, task)).toContain('Dear Sir')
  await expect.poll(() => there.read('chief.input')).toBe('Half a message')
  await openTab(there)
  const deleteOld = async () => {
    await there.click('settings.delete-old-location')
    await there.click('settings.yes-delete-old-location')
  }
  // An editor that has had it open since before the move saves it.
  const letter = 'workspace/artifacts/letter.txt'
  // This file reaches the old folder after the move, so deleting that folder is refused and the
  // message names the file. Once it is gone, the same two clicks delete the folder.
  home.write(`DuvevOV/${letter}`, 'Dear Madam')
  await deleteOld()
  await there.page.getByText(`saved in the old location after the move: ${letter}`).waitFor()
  rmSync(home.inside(`DuvevOV/${letter}`))
  await deleteOld()
  await there.page.getByText('✓ Old workspace deleted.').waitFor()
  expect(existsSync(home.inside('DuvevOV'))).toBe(false)
  const { workspaces } = await there.page.evaluate(() => window.tavik.workspaces.list())
  expect(workspaces.map(({ root }) => root)).toEqual([target])

  // The way back goes over the bridge, to a path that is free because the old folder was deleted.
  // The app is killed afterwards, so the pointer file in the home must already name the new root.
  const back = await there.page.evaluate(
    path => window.tavik.workspaceFs.migrateExecute(path),
    home.inside('DuvevOV'),
  )
  expect(back).toMatchObject({ ok: true, oldPath: target })
  await moved.kill()
  const again = await (await start({ home, addresses })).window()
  expect(readFileSync(home.inside('.duvevov-workspace'), 'utf8')).toBe(home.inside('DuvevOV'))
  expect(await agentNames(again)).toEqual(['Ana', 'Otto'])
  expect(await result(again, second.task)).toContain('Dear Sir')
})

// Needs Linux, where `onWindows` sets the platform and has Node load `heldFiles.ts` ahead of the
// app.
story.skipIf(process.platform !== 'linux')(
  'on Windows, a restore waits until other programs have closed the files of the workspace',
  async ({ home, start }) => {
    vendors.openai.always('Dear Sir')
    const app = await start({ ...onWindows, home })
    const main = await app.window()
    const { task } = await hire(main, 'Ana')
    const archive = home.inside('saved.zip')
    await openTab(main)
    await backUp(app, main, archive)
    await hire(main, 'Otto')
    await restore(app, main, archive)
    await main.page.getByText('✓ RESTORE COMPLETE').waitFor(LONG)
    await main.click('settings.restart-app')
    await app.ended

    // The test holds the log open itself. The first “Try again” finds it still open and leads to a
    // second question; the second answer closes it before replying, so exactly two questions are
    // expected.
    const held = openSync(home.inside('DuvevOV/workspace/logs/app.log'), 'r')
    const again = await start({
      ...onWindows,
      home,
      answers: [
        ['dialog.showMessageBox', { response: 0 }],
        [
          'dialog.showMessageBox',
          () => {
            closeSync(held)
            return { response: 0 }
          },
        ],
      ],
    })
    const there = await again.window()
    const asked = again.person.notices.filter(({ kind }) => kind === 'dialog.showMessageBox')
    expect(asked.map(({ details }) => details)).toEqual(
      Array(2).fill(
        expect.objectContaining({
          message: 'Another program has files of your workspace open. Close it.',
          buttons: ['Try again', 'Keep the workspace as it was', 'Quit'],
        }),
      ),
    )
    expect(await agentNames(there)).toEqual(['Ana'])
    expect(await result(there, task)).toContain('Dear Sir')
  },
)

story.skipIf(process.platform !== 'linux')(
  'on Windows, a workspace moves to the top of a drive, and its old folder goes once its files are closed',
  async ({ home, start }) => {
    vendors.openai.always('Dear Sir')
    const app = await start({ ...onWindows, home })
    const main = await app.window()
    const { task } = await hire(main, 'Ana')
    // Windows allows no `?` in file names, so the name must be refused, though Linux itself would
    // take it.
    const named = await main.page.evaluate(path => window.tavik.workspaces.create(path, 'Why?'), home.path)
    expect(named).toMatchObject({ ok: false, error: expect.stringContaining('any of these characters: ?') })
    mkdirSync(home.inside('D:'))
    app.person.answer('dialog.showOpenDialog', { canceled: false, filePaths: [home.inside('D:')] })
    await openTab(main)
    await main.click('settings.pick-and-preflight')
    await main.click('settings.confirm-move')
    await main.page.getByText('✓ MIGRATION COMPLETE').waitFor(LONG)
    await main.click('settings.restart-app-2')
    await app.ended

    const there = await (await start({ ...onWindows, home })).window()
    expect(await result(there, task)).toContain('Dear Sir')
    const log = home.inside('DuvevOV/workspace/logs/app.log')
    // While the test holds the log open, the old folder cannot go, and the message gives the
    // file's path. After `closeSync`, both the request and its confirmation have to be clicked
    // again.
    const held = openSync(log, 'r')
    await openTab(there)
    await there.click('settings.delete-old-location')
    await there.click('settings.yes-delete-old-location')
    await there.page
      .getByText(`Another program has this file open. Close it, then try again. It is ${log}`)
      .waitFor()
    closeSync(held)
    await there.click('settings.delete-old-location')
    await there.click('settings.yes-delete-old-location')
    await there.page.getByText('✓ Old workspace deleted.').waitFor()
    expect(existsSync(home.inside('DuvevOV'))).toBe(false)
  },
)
