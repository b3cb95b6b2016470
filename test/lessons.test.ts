/*
 * Follows a lesson from flagged results to the next prompt. Three results of one agent are flagged
 * as wrong, the HR report makes a proposal of them, and once the user has acknowledged it, the
 * agent's next request to the model must contain the lesson. The same tasks also show that a
 * memory can be found by what its summary says, and at the end that a paused HR agent does
 * nothing.
 */
import { expect } from 'vitest'
import { hire } from './hire.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'

const vendors = await startVendors()
const story = storyWith(() => ({ addresses: vendors.addresses }))

const LESSON = 'Give prices in euros.'

story('an agent’s next task knows the lesson of three flagged results', async ({ app }) => {
  await hire(await app.window(), { Ada: 'supervised' })
  const main = await app.window()
  // A small model: it repeats what it is asked. The memory manager gets JSON.
  vendors.ollama.always(({ body }) => {
    // The summary depends on whether the prompt mentions a shade, so a search for its words can
    // tell the tasks apart.
    const asked = JSON.stringify(body.messages)
    if (!asked.includes('the Memory Manager for')) return 'The lamp costs seven pounds.'
    return JSON.stringify({ summary: /shade/.test(asked) ? 'Shades are sold out.' : 'A lamp has its price.' })
  })
  /** Gives Ada a task and answers its id. */
  const give = (text: string) =>
    main.page.evaluate(async request => {
      const { agents, ai, tasks } = window.tavik
      const ada = (await agents.list('ws-default')).find(({ name }) => name === 'Ada')
      const agentId = ada?.id ?? ''
      const names = { workspaceId: 'ws-default', agentId, agentName: 'Ada', agentColor: '' }
      // The task has to exist first, as dispatch needs its id. The two ids that are returned are
      // also what flagIncorrect takes.
      const { id } = await tasks.create({ ...names, text: request })
      await ai.dispatch(id, agentId, request, '', '')
      return { taskId: id, agentId }
    }, text)

  await main.page.evaluate(async () => {
    await window.tavik.memoryManager.saveConfig({ onboardingComplete: true })
    await window.tavik.hr.saveConfig({ agentName: 'Clio', onboardingComplete: true })
  })
  await give('Write about the shades')
  // One reason for each of three tasks. The first is the lesson, and it is the one that the
  // proposal must show as its resolution.
  for (const reason of [LESSON, 'Pounds again', 'Not in pounds']) {
    const task = await give('Write the price of the lamp')
    await main.page.evaluate(flagged => window.tavik.tasks.flagIncorrect(flagged), { ...task, reason })
  }

  await main.click('app.openSettings')
  await main.click('settings.governance')
  await main.click('settings.generate-report')
  await main.page.getByText('Promote "quality" pattern to Ada').waitFor()
  await main.click('settings.hr-proposal-detail')
  await main.page.getByText(`Resolution: ${LESSON}`).waitFor()
  await main.click('settings.hr-proposal-acknowledge')
  // Waits until the proposal is gone, so that the next task isn't given before the answer has been
  // taken in.
  await main.control('settings.hr-proposal-acknowledge').waitFor({ state: 'detached' })

  // Empties the list itself, so the first request with messages that is found below belongs to the
  // new task.
  vendors.ollama.asked.length = 0
  await give('Write the price of the shade')
  const [request] = vendors.ollama.asked.filter(({ body }) => body?.messages)
  expect(JSON.stringify(request?.body)).toContain(LESSON)

  const recall = () =>
    main.page.evaluate(async () => (await window.tavik.memoryVault.recall('shades sold out'))[0]?.title)
  // The summary may be written later than the task ends, so the search is repeated until it finds
  // the note.
  await expect.poll(recall).toBe('Write about the shades')

  await main.click('settings.cycle-pause')
  await main.page.getByText('CHIEF + HR PAUSED').waitFor()
  await main.click('settings.run-health-check')
  await main.page.getByText('The HR agent is paused, so nothing was done').waitFor()
})
