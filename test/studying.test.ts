/*
 * Kills the application in the middle of learning, and checks what the next one makes of the same
 * home folder. The first story runs four applications in turn, and each part builds on what the
 * one before has left. A page or a model that doesn't answer holds the work open until the kill.
 * The second story fills one school, and compares the state of its curricula and the work that is
 * still open.
 */
import { expect } from 'vitest'
import { fillSchool, meetTeachers, PLAN, SCHOOL, source, study } from './curricula.ts'
import { startSites } from './sites.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'
import { lessons } from './vendors/teaching.ts'

const vendors = await startVendors()
const { ollama, addresses } = vendors
/**
 * The silent page calls whatever `leave` holds at that moment, so a story can put its own signal
 * there after the sites have started.
 */
let leave = () => {}
const sites = await startSites({
  ...SCHOOL,
  'silent.example': { '/': () => leave() },
})
const story = storyWith(() => ({ addresses, env: sites.env }))

story(
  'whatever is being learned, a crash costs nothing that was done',
  async ({ home, start }) => {
    const open = async () => {
      const app = await start({ home, addresses, env: sites.env })
      return { app, main: await app.window() }
    }
    ollama.always(lessons({ plan: [...PLAN.slice(0, 2), ['http://silent.example/']], isChatty: true }))
    const first = await open()
    const main = await meetTeachers(first.app)
    // Has to be in place before the sourcing starts, or the visit to the silent page could be
    // missed.
    const reading = new Promise<void>(resolve => {
      leave = resolve
    })
    // Not awaited, since the kill cuts it off. The catch keeps that from counting as an unhandled
    // error.
    source(main, 'Ben', 'Lamps').catch(() => {})
    await reading
    await first.app.kill()

    ollama.always(lessons({ plan: PLAN, isChatty: true }))
    const second = await open()
    const left = await second.main.page.evaluate(async () => {
      const { approvals, education } = window.tavik
      return [await education.list(), await education.listWork(), await approvals.pendingCount()]
    })
    // The sourcing was cut off while reading, so nothing half done may be left: no curriculum, no
    // open work, no approval.
    expect(left).toEqual([[], [], 0])
    const id = await source(second.main, 'Ben', 'Lamps')
    await second.main.page.evaluate(curriculum => window.tavik.education.ratify(curriculum, 'path-a'), id)
    const run = await study(second.main, id, 1)
    await second.app.kill()

    const third = await open()
    /** Approves each waiting step, until the quiz is graded. */
    const status = await third.main.page.evaluate(async id => {
      const { education, workflows } = window.tavik
      for (;;) {
        const { status, pausedTaskIds } = await education.moduleRunStatus(id)
        if (status !== 'running') return status
        for (const task of pausedTaskIds) await workflows.approve(task)
        await new Promise(done => setTimeout(done, 50))
      }
    }, run)
    expect(status).toBe('quiz-passed')
    const teacher = lessons({ plan: PLAN, isChatty: true })
    const answering = new Promise<void>(resolve => {
      // Scenario 3 gets no answer, and signals that it has been asked, so the kill hits an
      // examination that is under way.
      ollama.always(asked => {
        if (!/Scenario 3:/.test(asked.body.messages.at(-1).content)) return teacher(asked)
        resolve()
        return { ending: 'silence' }
      })
    })
    third.main.page.evaluate(id => window.tavik.education.runScenarios(id), run).catch(() => {})
    await answering
    await third.app.kill()

    ollama.always(teacher)
    // Emptied before the fourth application opens, so that the last check sees only what that one
    // asks.
    ollama.asked.length = 0
    const fourth = await open()
    const examined = await fourth.main.page.evaluate(id => window.tavik.education.runScenarios(id), run)
    expect(examined).toMatchObject({ status: 'scenarios-passed', attempts: 4 })
    expect(JSON.stringify(ollama.asked)).not.toMatch(/Scenario [12]:/)
  },
  180_000,
)

story('curricula stand in every state, and say what they wait for', async ({ app }) => {
  const main = await fillSchool(app, ollama)
  const [states, work] = await main.page.evaluate(async () => {
    const { education } = window.tavik
    const found: Record<string, unknown> = {}
    for (const { id, domain, status } of await education.list()) {
      // Only a ratified curriculum is listed by the states of its modules. For the others `ready`
      // is false, and the status itself is kept, such as `rejected` for Poems.
      const ready = status === 'ratified' && (await education.graduationPreconditions(id))
      found[domain] = ready ? ready.states.map(({ state }) => state) : status
    }
    return [found, await education.listWork()]
  })
  expect(states).toEqual({
    Lamps: ['scenarios-passed', 'scenarios-failed (criterion: Accuracy)', 'quiz-passed'],
    Wires: ['quiz-passed', 'quiz-failed', 'inconclusive'],
    Ladders: ['running', 'no-run', 'no-run'],
    Poems: 'rejected',
    Plants: 'proposed',
  })
  // Further fields are allowed here, but not further entries: the array has to match in length and
  // order.
  expect(work).toMatchObject([
    { kind: 'assessment', domain: 'Lamps', moduleOrder: 3, step: 'Scenario 3 of 4' },
    { kind: 'sourcing', domain: 'Our own secrets' },
  ])
})
