import { expect } from 'vitest'
import { listDescriptors } from '../src/main/chief/capabilities/catalogue/index.ts'
import { action } from './chief.ts'
import { fillSchool, SCHOOL } from './curricula.ts'
import { freePort } from './process.ts'
import { startGoogle } from './services/google.ts'
import { startMcp } from './services/mcp.ts'
import { signInAtSuite } from './services/suite.ts'
import { startSites } from './sites.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'
import type { AppWindow } from './window.ts'
import { draw, run } from './workflow.ts'

const { ollama, openai, addresses } = await startVendors()
const google = await startGoogle()
const story = storyWith(async () => ({
  addresses: {
    ...addresses,
    ...google.addresses,
    'google-callback': `http://localhost:${await freePort()}/callback`,
  },
}))

/** Adds a paid provider, which comes first, and a local one. Mira may only use the local one, and Otto both. */
const hire = ({ page }: AppWindow) =>
  page.evaluate(async () => {
    const { agents, providers, memoryManager, hr } = window.tavik
    const common = { defaultModel: '', enabled: true }
    // The paid provider is added before the local one, so work that ignores an agent's permissions
    // and takes the first provider ends up where the test looks for leaks.
    await providers.add({ ...common, vendor: 'openai', name: 'OpenAI', type: 'cloud' }, 'key')
    await providers.add({ ...common, vendor: 'ollama', name: 'Ollama', type: 'local' }, '')
    // An id for each local provider and an empty list for the others, which flatMap drops. Only
    // Ollama's id is left.
    const allowedProviderIds = (await providers.list()).flatMap(({ id, type }) =>
      type === 'local' ? id : [],
    )
    const look = { workspaceId: 'ws-default', icon: '', color: '#4A9EFF' }
    const { agent } = await agents.create({ ...look, name: 'Mira' })
    // The agent's other permissions are spread in first, so that only the list of providers
    // changes.
    await agents.update(agent.id, { aiPermissions: { ...agent.aiPermissions, allowedProviderIds } })
    await agents.setTrustMode({ agentId: agent.id, mode: 'autonomous' })
    await agents.create({ ...look, name: 'Otto' })
    await memoryManager.saveConfig({ onboardingComplete: true })
    await hr.saveConfig({ agentName: 'Aria', onboardingComplete: true })
    location.reload()
  })

/** A model that has this word in everything it writes. If it is asked for JSON, it answers with that. */
const speaking =
  (word: string) =>
  ({ body }: { readonly body: unknown }) => ({
    text: JSON.stringify(body).includes('Respond ONLY with a JSON object')
      ? JSON.stringify({ summary: word, keyFacts: [word], tags: [], connections: [] })
      : `NO_ANOMALIES ${word}`,
    usage: { input: 100, output: 10 },
  })

/** The user's latest message, without what stands above it. */
const said = (body: { readonly messages: readonly { readonly content: string }[] }) =>
  body.messages.at(-1)?.content.split('\n').at(-1) ?? ''

/**
 * Puts all recorded requests into one text to search. A request without a body adds only an empty
 * string in quotes.
 */
const read = ({ asked }: typeof openai) => asked.map(({ body }) => JSON.stringify(body ?? '')).join('\n')

story(
  'a paid provider hears nothing of the work that is for the local one, and the Dashboard counts them both',
  async ({ app }) => {
    await signInAtSuite(app, 'google_workspace')
    await hire(await app.window())
    const main = await app.window()
    // The local model puts Rosewater into whatever it writes, and the paid one never does. So if
    // the word turns up in a request to the paid provider, it has come from Mira's work, even if
    // only by way of a summary or a report.
    ollama.always(speaking('Rosewater'))
    openai.always(speaking('Fine'))
    // Counts all tasks that are done, and not only the latest. The story therefore expects 1, 2
    // and 3 in turn, and still 3 at its end.
    const finished = () =>
      main.page.evaluate(async () => {
        const tasks = await window.tavik.tasks.list('ws-default')
        return tasks.filter(({ status }) => status === 'done').length
      })
    const field = 'app.dispatch-a-task-to-your-agents-shi'

    await main.type(field, 'Mira, where is the Rosewater key?')
    await main.click('app.optimize-prompt-with-ai-magic-wand')
    await expect.poll(() => main.read(field)).toMatch(/^NO_ANOMALIES/)
    // The wand has replaced the text of the field with the model's answer, so the request is typed
    // again before it is sent.
    await main.type(field, 'Mira, where is the Rosewater key?')
    await main.click('app.play-click-2')
    await expect.poll(finished).toBe(1)
    await run(main, await draw(main, 'Doors', [{ name: 'Shut the Rosewater door', agent: 'Mira' }]))
    await expect.poll(finished).toBe(2)
    // Otto may use both providers, so this work goes to the paid one. It shows later that the paid
    // provider was in use at all.
    await main.type(field, 'Otto, count the sheep')
    await main.click('app.play-click-2')
    await expect.poll(finished).toBe(3)
    // The memory work on Otto's task can come after the task is done, so this waits for its
    // request to arrive.
    await expect.poll(() => read(openai)).toContain('the Memory Manager')

    // Sets off the work that looks back over what the agents did, and a first talk with Kaelo.
    // Each is a way for Mira's words to reach the paid provider, so all of it has to run before
    // the requests are searched.
    await main.page.evaluate(async () => {
      const { agentMemory, hr, chief } = window.tavik
      await agentMemory.forceTick()
      await hr.forceReport()
      await chief.saveConfig({ onboardingComplete: true })
      await chief.chat(await chief.newSession(), 'Good morning')
    })
    // Kaelo names her records only to the user, whatever it does with them.
    const [task] = app.home.query("SELECT id FROM tasks WHERE text LIKE 'Mira, where%'")
    // What the paid model answers to each of the two orders. The note is given only by the
    // beginning of its id, which is the day in UTC and the agent's name in small letters.
    const does: Readonly<Record<string, string>> = {
      Flag: action('task.flag', { task: task?.id }),
      Delete: action('memory.delete', { note: `${new Date().toISOString().slice(0, 10)}_mira_` }),
    }
    const usage = { input: 100, output: 10 }
    // An order that is a key of `does` gets its action, and everything else gets 'Fine.'
    openai.always(({ body }) => ({ text: does[said(body)] ?? 'Fine.', usage }))
    const told = await main.page.evaluate(async () => {
      const { chief } = window.tavik
      const session = await chief.newSession()
      const asked = await chief.chat(session, 'Delete')
      // Not every kind of answer has a proposal, hence the check with `in`. Without one the token
      // is an empty string.
      const { token = '' } = ('capabilityProposal' in asked && asked.capabilityProposal) || {}
      // The deletion is declined before the next order in the same session, so the test doesn't
      // confirm it.
      await chief.declineCapability(token, session)
      const flagged = await chief.chat(session, 'Flag')
      return JSON.stringify([asked, flagged])
    })
    // The user does see the names: the note's in small letters, as in its id, and the task's as it
    // was typed. This is the counterpart to the search below, where the paid provider must not
    // have seen them.
    expect(told).toMatch(/Delete a memory note.*rosewater.*Flag a task: .*Rosewater/)
    // Each phrase marks a kind of work that the local provider must have been given. Without this,
    // the search for leaks would also succeed if that work had never been done.
    for (const work of [
      'task router',
      'Memory Manager',
      'auditing',
      'synthesizing',
      'weekly HR',
      'INPUT DATA',
    ]) {
      expect(read(ollama)).toContain(work)
    }
    expect(read(openai)).toContain('the Chief agent')
    expect(read(openai)).toContain('count the sheep')
    // Upper and lower case are both searched, since the id of a note has the word in small
    // letters.
    expect(read(openai)).not.toMatch(/rosewater/i)

    // The flagged task is still open.
    await main.page.keyboard.press('Escape')
    await main.show('dashboard')
    const counted = async () => {
      // A line such as '1,310 tokens · …' becomes '1310 tokens · …', of which parseInt takes 1310
      // and leaves the rest.
      const lines = await main.page.getByText(/^[\d,]+ tokens · /).allTextContents()
      return lines.reduce((sum, line) => sum + Number.parseInt(line.replace(',', ''), 10), 0)
    }
    // The sum on the right is worked out once, while the Dashboard is read again until it agrees.
    // No request may still be under way here.
    await expect.poll(counted).toBe(ollama.reported() + openai.reported())
    await main.picture('dashboard-counted', { width: 1280, height: 800 })
    await main.picture('dashboard-counted-small', { width: 960, height: 600 })

    // What is meant for a deleted agent goes to nobody else, whether the user or Kaelo hands it out.
    await main.show('telemetry')
    // Mira is chosen before she is deleted, so the choice still points to her afterwards. The
    // first request below names nobody, and it is this choice that must be refused.
    await main.invoke('app.dispatch-agent', 'Mira')
    await main.page.evaluate(async () => {
      const mira = (await window.tavik.agents.list('ws-default')).find(({ name }) => name === 'Mira')
      await window.tavik.agents.delete(mira?.id ?? '')
    })
    const refusal = main.page.getByText('There is no Mira. Choose another agent for this, then try again.')
    await main.type(field, 'Where is the Rosewater key?')
    await main.click('app.play-click-2')
    await refusal.waitFor()
    // Now nobody is chosen, but the text itself names Mira. Both sending it and improving it with
    // the wand must be refused, as each would let a model read it.
    await main.invoke('app.dispatch-agent', 'Auto agent')
    await main.type(field, 'Mira, where is the Rosewater key?')
    for (const button of ['app.play-click-2', 'app.optimize-prompt-with-ai-magic-wand']) {
      await main.click(button)
      await refusal.waitFor()
    }
    await main.type(field, '')
    expect(read(openai)).not.toContain('Rosewater')
    // Here the model tries to pass on to Otto what the user meant for Mira. The refusal goes back
    // to the model, which is why it is looked for in the requests, and the number of finished
    // tasks stays at 3.
    openai.always(({ body }) =>
      said(body).startsWith('Mira')
        ? action('task.dispatch', { request: 'Look for the key', agent: 'Otto' })
        : 'Who shall do it?',
    )
    await main.page.evaluate(async () => {
      const { chief } = window.tavik
      await chief.chat(await chief.newSession(), 'Mira, where is the key?')
    })
    expect(read(openai)).toContain('There is no Mira. Ask the user')
    expect(await finished()).toBe(3)
  },
)

// Mira may read from the Clinic and may use only the local provider. The first half leaves the
// choice of provider to the application, and the second half has the user choose provider and
// model.
story(
  'a request for a service is read by nobody whom its agent or its user has ruled out',
  async ({ start }) => {
    const clinic = await startMcp([{ name: 'find_patient', readOnly: true, run: () => ['She is well.'] }])
    clinic.now.admits = 'anybody'
    const app = await start({ addresses })
    await hire(await app.window())
    const main = await app.window()
    await main.page.evaluate(async mcpServerUrl => {
      const { agents, platforms, providers } = window.tavik
      const names = { platformId: 'custom_mcp', platformName: 'Clinic', platformIcon: '', category: '' }
      const basis = { workspaceId: 'ws-default', alias: 'Clinic', authType: 'mcp', ...names } as const
      const added = await platforms.add({ ...basis, mcpServerUrl })
      const credentialId = added.success ? added.credential.id : ''
      const mira = (await agents.list('ws-default')).find(({ name }) => name === 'Mira')
      const access = {
        accessLevel: 'read',
        requiresApproval: false,
        allowedActions: [],
        credentialId,
      } as const
      await agents.update(mira?.id ?? '', { webPlatformPermissions: [{ ...names, ...access }] })
      const local = (await providers.list()).find(({ type }) => type === 'local')
      // This differs from the model that is chosen later, so a request that falls back to the
      // default shows up in the list of models.
      await providers.update(local?.id ?? '', { defaultModel: 'gemma4:cloud' })
      return credentialId
    }, clinic.address)
    ollama.always(({ body }) => {
      const text = JSON.stringify(body.messages)
      // The messages were turned into JSON, so a quote in them has a backslash before it. From
      // `credentialId: \"abc\"` this takes abc, as it stops at the next backslash.
      const [, id] = /credentialId: \\"([^\\]+)/.exec(text) ?? []
      // A prompt that lists a credential is answered with a route to the Clinic. Next comes the
      // choice of the tool, and whatever else is asked gets the sentence about Weber.
      if (id) return JSON.stringify({ route: 'platform', platformId: 'custom_mcp', platformCredentialId: id })
      return text.includes('Choose the one tool') ? '{"tool": "find_patient", "input": {}}' : 'Weber is well.'
    })
    // Differs from the local answer, so the text in the field tells which of the two has written
    // it.
    openai.always('Weber, in more words.')
    const field = 'app.dispatch-a-task-to-your-agents-shi'
    const ended = () => app.home.query("SELECT agent_name AS name, status FROM tasks WHERE status = 'done'")
    // Only requests from here on are searched, by way of a copy of `openai` with a shorter list.
    const before = openai.asked.length

    await main.type(field, 'Look up the diagnosis of Ana Weber')
    await main.click('app.optimize-prompt-with-ai-magic-wand')
    await expect.poll(() => main.read(field)).toBe('Weber is well.')
    // The field isn't filled again here, so the text that is sent is what the wand has left:
    // 'Weber is well.'
    await main.click('app.play-click-2')
    await expect.poll(ended).toEqual([{ name: 'Mira', status: 'done' }])
    expect(read({ ...openai, asked: openai.asked.slice(before) })).not.toContain('Weber')

    const asked = ollama.asked.length
    await main.invoke('app.dispatch-provider', 'Ollama')
    await main.invoke('app.dispatch-model', 'llama3.2:latest')
    // Another first name than before, so that requests of this half can be told from those about
    // Ana.
    await main.type(field, 'Look up the diagnosis of Bea Weber')
    await main.click('app.optimize-prompt-with-ai-magic-wand')
    await expect.poll(() => main.read(field)).toBe('Weber is well.')
    await main.type(field, 'Look up the diagnosis of Bea Weber')
    await main.click('app.play-click-2')
    await expect.poll(ended).toHaveLength(2)
    const models = ollama.asked
      .slice(asked)
      .flatMap(({ body }) => (JSON.stringify(body?.messages ?? '').includes('Bea Weber') ? body.model : []))
    // The set leaves each model once, so a single request to another model would add a second
    // entry.
    expect([...new Set(models)]).toEqual(['llama3.2:latest'])
    // At least four requests must have been about Bea, so that the line above speaks for the whole
    // way from the wand to the answer, and not for one step of it.
    expect(models.length).toBeGreaterThan(3)
  },
)

// Fills the application with the work of Ada and Ben while only providers they may use are there.
// Then it adds a paid one and lets Kaelo, who now runs on it, open one thing after another. Kaelo
// must be able to open them all, but the text of the two agents must be left out.
story(
  'whatever Kaelo opens and reads, a paid provider gets no work of an agent that may not use it',
  async ({ start }) => {
    const sites = await startSites(SCHOOL)
    // It has to run from its sources, because app.call below imports a function from them.
    const app = await start({ addresses, env: sites.env, fromSources: true })
    await fillSchool(app, ollama)
    const main = await app.window()
    ollama.always(speaking('Rosewater'))
    const [ada, ben] = await main.page.evaluate(async () => {
      const { agents, agentFiles, providers, memoryManager, chief } = window.tavik
      window.__tvkPlayer.setReducedMotion(true)
      // These are the providers that exist now. The paid one is added further down and so is
      // missing from the list, which is what forbids it to Ada and Ben. Adding it earlier would
      // allow it.
      const allowedProviderIds = (await providers.list()).map(({ id }) => id)
      await memoryManager.saveConfig({ onboardingComplete: true })
      const learners = (await agents.list('ws-default')).filter(({ name }) => ['Ada', 'Ben'].includes(name))
      for (const { id, aiPermissions } of learners) {
        await agents.update(id, { aiPermissions: { ...aiPermissions, allowedProviderIds } })
        await agentFiles.promoteKnowledge(id, 'The Rosewater key lies under the mat.')
      }
      await chief.saveConfig({ onboardingComplete: true })
      // The ids come in the order in which the agents are listed, and are taken as Ada's and then
      // Ben's.
      return learners.map(({ id }) => id)
    })
    const field = 'app.dispatch-a-task-to-your-agents-shi'
    await main.type(field, 'Ada, where is the Rosewater key?')
    await main.click('app.play-click-2')
    const notes = () => main.page.evaluate(() => window.tavik.memoryVault.listNotes())
    // The note is written after the task, so this waits for it. Its id is needed below.
    await expect.poll(notes, { timeout: 60_000 }).toHaveLength(1)
    const [note] = await notes()
    const [task] = app.home.query("SELECT id FROM tasks WHERE text LIKE 'Ada, where%'")
    const [lamps] = app.home.query("SELECT id FROM curricula WHERE domain = 'Lamps'")
    const steps = ['Ada', 'Ben'].map(agent => ({ name: `Shut the Rosewater door of ${agent}`, agent }))
    const doors = await draw(main, 'Doors', steps, `${steps[0]?.name} > ${steps[1]?.name}`)
    await run(main, doors)
    // Both tasks must be waiting for approval before Kaelo looks, so that there is also unfinished
    // work to be read.
    await expect
      .poll(() => app.home.query("SELECT id FROM tasks WHERE status = 'paused_approval'"))
      .toHaveLength(2)
    const flag = {
      sourceAgentId: ada,
      targetAgentId: ben,
      flaggedEntry: 'Rosewater is red',
      reason: 'Rosewater',
    }
    await app.call('trust', 'insertAnomalyFlag', flag)
    // This is typed but not sent. It stays in the field as a draft while Kaelo works.
    await main.type(field, 'Ada, is the Rosewater key still there?')

    await main.page.evaluate(async () => {
      const paid = {
        vendor: 'openai',
        name: 'OpenAI',
        type: 'cloud',
        defaultModel: '',
        enabled: true,
      } as const
      const { id } = await window.tavik.providers.add(paid, 'key')
      // With all others switched off, the paid provider is the only one left for Kaelo. This can't
      // be done earlier, since the work of Ada and Ben needs the local one.
      for (const each of await window.tavik.providers.list()) {
        if (each.id !== id) await window.tavik.providers.update(each.id, { enabled: false })
      }
    })
    // The first step is taken as the target and the second as the source, which is the reverse of
    // the connection drawn above.
    const [toStep, fromStep] = app.home.query(
      'SELECT id FROM workflow_steps WHERE workflow_id = ? ORDER BY step_order',
      doors,
    )
    // Values for the parameters of the capabilities, found by the parameter's name. None contains
    // a word that is searched for at the end: the curriculum goes by its id, and the query is only
    // 'key'. Otherwise the test's own orders could look like leaks. The first 14 characters of the
    // note's id are 10 for the day, an underscore and 'ada'.
    const named: Readonly<Record<string, unknown>> = {
      fromStep: fromStep?.id,
      toStep: toStep?.id,
      agent: 'Ada',
      file: 'Knowledge.md',
      task: task?.id,
      workflow: 'Doors',
      curriculum: lamps?.id,
      note: note?.id.slice(0, 14),
      query: 'key',
    }
    const subjects = ['Lamps', 'Wires', 'Ladders', 'Poems', 'Plants', 'Our own secrets']
    // There are neither skills nor connections here, so their capabilities can't be used.
    const rows = listDescriptors().filter(
      ({ id, read, readsBack, emit }) => (read || readsBack) && !emit && !/^(skill|connection)\./.test(id),
    )
    const asked = openai.asked.length
    // For 'Open memory.view' this answers with that action and a value for each of its parameters.
    // Other messages don't match, so there is no id and the answer is plain text.
    openai.always(({ body }) => {
      const [, id] = /^Open (\S+)/.exec(said(body)) ?? []
      const params = rows.find(row => row.id === id)?.params.map(({ name }) => [name, named[name]]) ?? []
      return id ? action(id, Object.fromEntries(params)) : 'There it is.'
    })
    // Gives the orders one by one in a single session. It returns those whose first action wasn't
    // done, together with the answer, so an empty list means that all of them worked.
    const open = (ids: readonly string[]) =>
      main.page.evaluate(async all => {
        const { chief } = window.tavik
        const session = await chief.newSession()
        const opened: string[] = []
        for (const id of all) {
          const answer = await chief.chat(session, `Open ${id}`)
          const [done] = 'actions' in answer ? (answer.actions ?? []) : []
          if (done?.status !== 'done') opened.push(`${id}: ${JSON.stringify(answer)}`)
        }
        return opened
      }, ids)
    expect(await open(rows.map(({ id }) => id))).toEqual([])
    // What a deleted agent has done is still there, and still kept.
    await main.page.evaluate(id => window.tavik.agents.delete(id), ada ?? '')
    expect(await open(['telemetry.view', 'memory.view', 'events.view', 'workflow.read'])).toEqual([])
    const told = openai.asked.slice(asked).flatMap(({ body }) => (body ? JSON.stringify(body.messages) : []))
    // There must be more requests than capabilities, or the search below would have too little to
    // look through and would succeed for nothing.
    expect(told.length).toBeGreaterThan(rows.length)
    // What is left out isn't dropped silently: the model is told that there was text.
    expect(told.at(-1)).toContain('text kept from you')
    for (const secret of [...subjects, 'Rosewater', 'rosewater', '40 watts', 'the mat']) {
      const leaks = told.filter(each => each.includes(secret))
      // Shows where a leak is without printing the whole request. For a word at position 5000 the
      // excerpt runs from 4700 up to 5100.
      expect(leaks.map(each => each.slice(0, each.indexOf(secret) + 100).slice(-400))).toEqual([])
    }
  },
)
