/*
 * Checks the catalogue of the chief's actions against the real screen. Records are made first,
 * partly while the user is still signed out; then one action after another is performed, and
 * `seen` gathers the ids of the controls used and of those on screen afterwards. At the end the
 * ids that the catalogue's steps name, a few families aside, are filled in with the records' ids
 * and looked up in `seen`. The actions build on one another, so their order matters.
 */
import { expect } from 'vitest'
import type { Task } from '../src/contract/index.ts'
import { type CapabilityDescriptor, listDescriptors } from '../src/main/chief/capabilities/catalogue/index.ts'
import { act } from './chief.ts'
import { signIn } from './signIn.ts'
import { storyWith } from './story.ts'

const story = storyWith(() => ({ fromSources: true, signedOut: true }))

/** The ids of a capability's controls, with a record's id or each option in place of the parameters. */
const controlsOf = ({ steps, params }: CapabilityDescriptor, records: Readonly<Record<string, string>>) =>
  steps.flatMap(({ controlId }) => {
    // With a project `p1`, `projectSwitcher.delete.${project}` becomes
    // `projectSwitcher.delete.p1`. A parameter with options gives one id for each. If there is no
    // record for it, `<project>` is filled in, which shows up among the missing ids at the end.
    const name = /\$\{(\w+)\}/.exec(controlId)?.[1]
    if (!name) return controlId
    const values = params.find(param => param.name === name)?.enum ?? [records[name] ?? `<${name}>`]
    return values.map(value => controlId.replace(`\${${name}}`, value))
  })

story(
  'every control that the chief drives is where it looks for it, and every name finds its record',
  async ({ app }) => {
    const main = await app.window()
    const flag = (await app.call('trust', 'insertAnomalyFlag', {
      sourceAgentId: 'a',
      targetAgentId: 'b',
      flaggedEntry: 'The lamp is too yellow',
      reason: 'y',
    })) as string
    await app.call('conversations', 'insertChiefMessage', 'talk', 'user', 'Good morning')
    await app.call('conversations', 'renameChiefSession', 'talk', 'Mornings')
    const task = (text: string, status: string) =>
      app.call('tasks', 'createTask', {
        workspaceId: 'ws-default',
        agentId: '',
        agentName: '',
        agentColor: '',
        text,
        status,
      }) as Promise<Task>
    const film = await task('A film', 'done')
    await app.call('tasks', 'updateTask', film.id, { artifactPath: app.home.inside('film.mp4') })
    const running = await task('A walk', 'running')
    const deleted = await task('A mistake', 'deleted')
    const connection = await main.page.evaluate(async () => {
      const service = {
        platformId: 'zoom',
        platformName: 'Zoom',
        platformIcon: '📹',
        category: 'communication',
      }
      const own = { ...service, workspaceId: 'ws-default', authType: 'oauth2', alias: 'Zoom' } as const
      const added = await window.tavik.platforms.add(own, 'a-token')
      return added.success ? added.credential.id : ''
    })
    const provider = await main.page.evaluate(async () => {
      await window.tavik.chief.saveConfig({ onboardingComplete: true })
      const own = { vendor: 'ollama', name: 'Lamp model', type: 'local', defaultModel: '' } as const
      return (await window.tavik.providers.add({ ...own, enabled: true }, '')).id
    })
    await signIn(main)
    await main.page.evaluate(() => window.__tvkPlayer.setReducedMotion(true))

    const seen = new Set<string>()
    const look = async () => {
      for (const { id } of await main.controls()) seen.add(id)
    }
    const perform = async (id: string, params = {}) => {
      // Some controls may be gone when an action has ended, so the ids it used are added besides
      // those still on screen. `act` fails the story unless the action is done.
      for (const used of await act(app, id, params)) seen.add(used)
      await look()
    }
    await look()

    await perform('agent.create', { name: 'Mira', role: 'Data Clerk', department: 'finance' })
    // Names are given here in another case, or in part as with `too yellow` below, and must still
    // find their records.
    await perform('agent.readFile', { agent: 'mira', file: 'Soul.md' })
    await perform('agent.edit', { agent: 'Mira' })
    await perform('provider.add')
    await perform('provider.remove', { provider: 'lamp model' })
    await perform('connection.test', { connection: 'Zoom' })
    await perform('connection.remove', { connection: 'zoom' })
    await perform('anomaly.resolve', { flag: 'too yellow' })
    await perform('project.create', { name: 'Lamps' })
    // From here on the project is called `Lights`, and the later steps and `idOf` look for it by
    // that name.
    await perform('project.update', { project: 'lamps', name: 'Lights' })
    await perform('client.create', { name: 'Orrin & Vale' })
    // A deletion leaves its record in place until the user presses the last button, which nobody
    // does here. That is why `idOf` still finds the client at the end.
    await perform('client.delete', { client: 'Orrin & Vale' })
    await perform('agent.assignProject', { agent: 'Mira', project: 'Lights' })
    await perform('conversation.rename', { conversation: 'Mornings', title: 'Dawn' })
    await perform('conversation.delete', { conversation: 'Dawn' })
    await perform('task.flag', { task: 'a film', reason: 'Too short' })
    await perform('task.read', { task: running.id })
    await perform('task.purge', { task: deleted.id })
    // One task serves all three: the purge hasn't removed it, and once restored it can be deleted
    // again.
    await perform('task.restore', { task: deleted.id })
    await perform('task.softDelete', { task: deleted.id })
    await perform('memory.write', { title: 'Lamps', text: 'Warm white' })
    // `act` returns only the ids of controls, so the note's id is cut from the control that showed
    // the new note as selected.
    const note = [...seen].find(id => id.startsWith('app.selected.'))?.replace('app.selected.', '') ?? ''
    await perform('memory.delete', { note: 'lamps' })
    await main.page.evaluate(path => window.tavik.workspaces.create(path, 'Second'), app.home.path)
    await perform('workspace.destroy', { workspace: 'second' })
    const { workspaces } = await main.page.evaluate(() => window.tavik.workspaces.list())
    const skill = 'captions'
    app.home.write(`DuvevOV/config/local-skills/${skill}/SKILL.md`, 'Write short ones.')
    await main.page.evaluate(async id => {
      // The skill is installed for Mira, who has to exist by now, and its folder must be written
      // before that.
      const [mira] = await window.tavik.agents.list('ws-default')
      await window.tavik.skillsLib.install(mira?.id ?? '', 'local-folder', id)
    }, skill)
    const acquisition = await app.call('approvals', 'addAcquisitionSet', 'talk', {
      query: 'alt texts',
      agentName: null,
      candidates: [
        { id: 'a/b/alt-texts', installs: null, fileCount: 1, audits: [], catalogHashComparison: '' },
      ],
      triage: { route: 'both', coverageScore: 0.5, reason: '' },
    })
    await perform('skill.read', { skill })
    await perform('skill.uninstall', { skill })
    await perform('skill.install', { acquisition: 'alt texts' })
    // The install before it has left the set open, so the same one can be dismissed.
    await perform('skill.dismiss', { acquisition: 'alt texts' })
    for (const view of ['workspace', 'dashboard', 'workflows', 'events', 'teach']) {
      await main.invoke(`app.play-click-3.${view}`)
      await look()
    }

    const idOf = (table: string, name: string) =>
      String(app.home.query(`SELECT id FROM ${table} WHERE name = ?`, name)[0]?.id)
    // The button that uninstalls goes by the id of the installation, while the other skill
    // controls go by the folder's name.
    const install = String(app.home.query('SELECT id FROM installed_skills')[0]?.id)
    const records = {
      agent: idOf('agents', 'Mira'),
      project: idOf('projects', 'Lights'),
      client: idOf('clients', 'Orrin & Vale'),
    }
    const ids = (row: CapabilityDescriptor) =>
      controlsOf(row, {
        ...records,
        provider,
        connection,
        note,
        flag,
        conversation: 'talk',
        skill: row.id === 'skill.uninstall' ? install : skill,
        acquisition: String(acquisition),
        task: deleted.id,
        workspace: workspaces.at(-1)?.id ?? '',
      })
    // Workflows, tasks on the screen and curricula have their own stories.
    const rows = listDescriptors().filter(row => !/^(workflow|cu|curriculum|spotcheck|trust)\./.test(row.id))
    const driven = [...new Set(rows.flatMap(ids))]
    // Compares the missing ids and not a count, so that a failure names each control that wasn't
    // found.
    expect(driven.filter(id => !seen.has(id))).toEqual([])
  },
)
