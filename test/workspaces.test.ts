/*
 * Creates a second workspace, switches to it by a restart and destroys the files of the first. The
 * switch ends the running app, so the test itself starts the next one with the same home. Only
 * then is the second workspace active and the first free to be destroyed. The generator's
 * description serves as a trace of what belongs to which workspace.
 */
import { existsSync } from 'node:fs'
import { expect } from 'vitest'
import { story } from './story.ts'
import type { AppWindow } from './window.ts'

const list = ({ page }: AppWindow) => page.evaluate(() => window.tavik.workspaces.list())

async function openTab(main: AppWindow): Promise<void> {
  await main.click('app.openSettings')
  await main.click('settings.workspace')
}

async function describeWorkflow(main: AppWindow): Promise<void> {
  await main.show('workflows')
  await main.click('workflows.generate-a-workflow-from-descripti')
}

story(
  'a second workspace opens at the next start, and the first can then be destroyed',
  async ({ home, start }) => {
    const app = await start({ home })
    const main = await app.window()
    const root = home.inside('Second')
    await describeWorkflow(main)
    await main.type('workflows.gen-description', 'Answer enquiries')
    await main.page.keyboard.press('Escape')
    await openTab(main)
    // Pressed without a name first, which has to give a message and not open a folder dialog.
    await main.click('settings.create-pick-parent-dir')
    const failure = main.page.getByText('Name the new workspace first.')
    await failure.waitFor()
    await main.type('settings.new-workspace-name', 'Second')
    // The answer must be ready before the press that opens the dialog.
    app.person.answer('dialog.showOpenDialog', { canceled: false, filePaths: [home.path] })
    await main.click('settings.create-pick-parent-dir')
    await main.page.getByText('Created "Second"').waitFor()
    expect(await failure.count()).toBe(0)
    const [first, second] = (await list(main)).workspaces
    await main.click(`settings.switch-relaunches.${second?.id}`)
    await main.click('settings.workspace-question.confirm')
    // The first app has to be gone before another starts on the same home.
    await app.ended
    expect(app.person.notices).toContainEqual(expect.objectContaining({ kind: 'app.relaunch' }))

    const again = await (await start({ home })).window()
    const { activeRoot, workspaces } = await list(again)
    expect(activeRoot).toBe(root)
    expect(workspaces.map(({ name }) => name)).toEqual(['Default', 'Second'])
    await describeWorkflow(again)
    // The text typed in the first workspace must not show up in the second.
    expect(await again.read('workflows.gen-description')).toBe('')
    await again.page.keyboard.press('Escape')

    const active = await again.page.evaluate(
      id => window.tavik.workspaces.destroyFiles(id, 'Second'),
      second?.id ?? '',
    )
    // Refused although the typed name is right, because this workspace is the open one.
    expect(active.ok).toBe(false)
    await openTab(again)
    await again.click(`settings.destroy-files.${first?.id}`)
    // The name has to match in case as well, so the button stays disabled.
    await again.type('settings.destroy-typed', 'default')
    expect(await again.control('settings.destroy-files-2').isDisabled()).toBe(true)
    await again.type('settings.destroy-typed', 'Default')
    await again.click('settings.destroy-files-2')
    await again.page.getByText(`Destroyed files at ${home.inside('DuvevOV')}.`).waitFor()
    expect([home.inside('DuvevOV'), root].map(existsSync)).toEqual([false, true])
  },
)
