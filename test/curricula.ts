import type { App } from './app.ts'
import { hire } from './hire.ts'
import { school } from './sites.ts'
import { lessons } from './vendors/teaching.ts'
import type { Asked, Vendor } from './vendors/vendor.ts'
import type { AppWindow } from './window.ts'

/** For `startSites`: the pages that curricula from this file are based on. */
export const SCHOOL = { 'school.example': school }

/** By module: its page on that site. There are six modules, three for each path. */
export const PLAN = [1, 2, 3, 4, 5, 6].map(number => [`http://school.example/${number}`])

/** Hires Ada, who works without approvals, Ben, whose steps wait for one, and the HR agent that teaches them. */
export async function meetTeachers(app: App): Promise<AppWindow> {
  const main = await app.window()
  await main.page.evaluate(async () => {
    const { agents, hr } = window.tavik
    const { agentId } = await hr.saveConfig({ agentName: 'Aria', onboardingComplete: true })
    await agents.setTrustMode({ agentId: agentId ?? '', mode: 'autonomous' })
  })
  await hire(main, { Ada: 'autonomous', Ben: 'supervised' })
  return app.window()
}

/** Has a curriculum made for an agent. Answers its id, or why there is none. */
export const source = (main: AppWindow, agent: string, domain: string): Promise<string> =>
  main.page.evaluate(
    async ([name, domain]) => {
      const { agents, education } = window.tavik
      const learner = (await agents.list('ws-default')).find(each => each.name === name)
      const answer = await education.generate(learner?.id ?? '', domain)
      return 'id' in answer ? answer.id : answer.reason
    },
    [agent, domain] as const,
  )

/**
 * Has an agent study a module of a ratified curriculum, until the quiz is graded or the user is asked. Answers the id
 * of the run.
 */
export const study = (main: AppWindow, curriculumId: string, order: number): Promise<string> =>
  main.page.evaluate(
    async ([id, order]) => {
      const { education } = window.tavik
      const { moduleRunId } = await education.runModule(id, order)
      for (;;) {
        const { status, pausedTaskIds } = await education.moduleRunStatus(moduleRunId)
        if (status !== 'running' || pausedTaskIds.length > 0) return moduleRunId
        await new Promise(done => setTimeout(done, 50))
      }
    },
    [curriculumId, order] as const,
  )

/**
 * Creates curricula in every state that exists before a graduation, each with its own subject. The application has to
 * be started with `SCHOOL` as its sites and this vendor as Ollama.
 */
export async function fillSchool(app: App, vendor: Vendor): Promise<AppWindow> {
  const main = await meetTeachers(app)
  const teacher = lessons({ plan: PLAN })
  const teachBut = (words: RegExp, answer: ReturnType<typeof teacher>) =>
    vendor.always((asked: Asked) =>
      words.test(asked.body.messages.at(-1).content) ? answer : teacher(asked),
    )
  const ratified = async (agent: string, domain: string) => {
    const id = await source(main, agent, domain)
    await main.page.evaluate(each => window.tavik.education.ratify(each, 'path-a'), id)
    return id
  }
  const examine = (run: string) =>
    main.page.evaluate(id => window.tavik.education.runScenarios(id).catch(() => null), run)

  vendor.always(teacher)
  // One module is passed, one failed, and one was interrupted during its examination.
  const lamps = await ratified('Ada', 'Lamps')
  await examine(await study(main, lamps, 1))
  vendor.always(lessons({ plan: PLAN, points: scenario => (scenario === 4 ? 2 : 4) }))
  await examine(await study(main, lamps, 2))
  const third = await study(main, lamps, 3)
  teachBut(/Scenario 3:/, { status: 500, text: 'The model has crashed' })
  await examine(third)

  // One quiz was failed, one couldn't be finished, and one is passed and waits for the examination.
  vendor.always(teacher)
  const wires = await ratified('Ada', 'Wires')
  await study(main, wires, 1)
  teachBut(/the verdict is pass, otherwise fail/, 'fail')
  await study(main, wires, 2)
  teachBut(/Write a quiz of exactly 4/, { status: 500, text: 'The model has crashed' })
  await study(main, wires, 3)

  // This one waits until the user approves Ben's step.
  vendor.always(teacher)
  await study(main, await ratified('Ben', 'Ladders'), 1)

  const poems = await source(main, 'Ada', 'Poems')
  await main.page.evaluate(id => window.tavik.education.reject(id, 'We sell no poems'), poems)
  // This one waits to be ratified. One of its modules has no page.
  vendor.always(lessons({ plan: [...PLAN.slice(0, 5), ['http://school.example/gone']] }))
  await source(main, 'Ben', 'Plants')
  vendor.always('I know of no documentation for that.')
  await source(main, 'Ben', 'Our own secrets')
  vendor.always(teacher)
  return main
}
