/*
 * Takes an agent through whole curricula by way of the request channels, with local servers
 * answering as the model and the study site. Each test swaps the model's answers between steps to
 * decide which scenarios fail, then checks statuses, waiting approvals and the skills that later
 * tasks receive. The agents are created once for all tests, while a new curriculum is generated
 * and ratified before each. The order of steps matters, because answers set with ollama.always
 * stay in force until they are replaced.
 */
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { request } from '../../../../test/request.ts'
import { school, startSites } from '../../../../test/sites.ts'
import { startVendors } from '../../../../test/vendors/index.ts'
import { lessons } from '../../../../test/vendors/teaching.ts'

const vendors = await startVendors()
const { ollama } = vendors
const sites = await startSites({ 'school.example': school })
// The modules under test are loaded with await import below this line, because static imports are
// evaluated first and would run before the variable is set.
vi.stubEnv('TAVIK_HOSTS', sites.env.TAVIK_HOSTS)
await import('../../frame/storage/testing.ts')
const { createAgent, createHrAgent } = await import('../../records/agents/index.ts')
const { registerApprovalHandlers } = await import('../../records/approvals/index.ts')
const { setProviders } = await import('../../models/asking/testing.ts')
const { saveHrConfig } = await import('../../frame/settings/index.ts')
const { buildSkillPromptLayers } = await import('../../agentWork/skills/index.ts')
const { DEFAULT_WS_ID } = await import('../../frame/storage/index.ts')
const { getAgentTrustStats, setTrustMode } = await import('../../records/trust/index.ts')
const { slugOf } = await import('./graduationSkill.ts')
const { registerEducationHandlers } = await import('./index.ts')
afterAll(vendors.stop)
registerEducationHandlers()
registerApprovalHandlers()

const plan = [1, 2, 3, 4, 5, 6].map(number => [`http://school.example/${number}`])
setProviders({ vendor: 'ollama', baseUrl: ollama.baseUrl })
const hr = createHrAgent('Aria').id
saveHrConfig({ agentId: hr, onboardingComplete: true })
setTrustMode(hr, 'autonomous')
const { id: ada } = createAgent({ workspaceId: DEFAULT_WS_ID, name: 'Ada', icon: '', color: '' })
setTrustMode(ada, 'autonomous')

/** A model's answers with which all scenarios are passed except these. */
const failing = (...scenarios: readonly number[]) =>
  lessons({ plan, isChatty: true, points: scenario => (scenarios.includes(scenario) ? 2 : 5) })

let curriculum: string
beforeEach(async () => {
  // With no scenario named, all are passed. This also replaces whatever answers the test before
  // left behind.
  ollama.always(failing())
  const answer = await request('education:generate', ada, 'SQL')
  if ('ok' in answer) throw new Error(answer.reason)
  curriculum = answer.id
  await request('education:ratify', curriculum, 'path-a')
})

const statusOf = async (run: string) => (await request('education:moduleRunStatus', run)).status
/**
 * Gives the whole list as pairs, so a comparison also proves that nothing else is waiting.
 */
const waiting = async () =>
  (await request('approvals:list', true)).map(({ kind, entity_id }) => [kind, entity_id])

async function examined(order: number): Promise<string> {
  const { moduleRunId } = await request('education:runModule', curriculum, order)
  // The request returns before the study is over, so the status is polled, for up to 20 seconds.
  await vi.waitFor(async () => expect(await statusOf(moduleRunId)).toBe('quiz-passed'), 20_000)
  // Swapped only after the quiz is passed, so that the study goes well and just scenario 4 fails.
  ollama.always(failing(4))
  await request('education:runScenarios', moduleRunId)
  return moduleRunId
}

test('a module that was failed for good more than once is settled with one choice', async () => {
  // The first round makes no choice, so its failed run is still undecided when the same module is
  // run and failed again. Only the newer run may then be waiting.
  for (let time = 0; time < 2; time++) {
    ollama.always(failing())
    const run = await examined(1)
    // Scenario 105 belongs to the first practice cycle and 107 to the second, so failing both uses
    // up both attempts.
    ollama.always(failing(105, 107))
    await request('education:runRemediation', run)
    expect(await waiting()).toEqual([['curriculum-failure-choice', run]])
    if (time > 0) await request('education:decideFailure', run, 'retrain-all')
  }
  // The earlier run was never decided by itself, and must not come back now that the newer one is
  // settled.
  expect(await waiting()).toEqual([])
  const { states } = await request('education:graduationPreconditions', curriculum)
  expect(states[0]).toMatchObject({ kind: 'missing' })
})

test('an agent fails, practises, and graduates with what it has shown; its user has the last word each time', async () => {
  const first = await examined(1)

  // The user scores an answer before they see HR's points for it.
  const blind = (await request('education:attempts', first)).at(-1)
  // The zero total and empty scores are what the user sees before the check, not what HR gave.
  expect(blind).toMatchObject({ isBlind: true, total: 0, scores_json: '[]', grader_reasoning: '' })
  const check = await request('education:spotCheckStart', first)
  // Starting again returns the check that is already open instead of adding a second one.
  expect(await request('education:spotCheckStart', first)).toEqual(check)
  expect(await waiting()).toEqual([['spot-check', check.spotCheckId]])
  const scores = check.rubric.criteria.map(({ name: criterion }) => ({ criterion, points: 3 }))
  const submit = (points: typeof scores) => request('education:spotCheckSubmit', check.spotCheckId, points)
  const { agreement } = await submit(scores)
  // HR gave 2 points and the user 3 on each of the four criteria: a difference of 1 in 5, or 0.2.
  // Both totals are below 80%, so the verdicts agree.
  expect(agreement).toMatchObject({ normalisedMAD: 0.2, criteriaAgreeing: '4/4', verdictAgreement: true })
  await expect(submit(scores)).rejects.toThrow('Already submitted')
  await expect(request('education:spotCheckStart', first)).rejects.toThrow('no answer to check')
  expect(await waiting()).toEqual([])

  // Its practice breaks off in the second cycle, and the first isn't asked for again.
  const second = failing(105)
  // Only the grading of scenario 107 breaks down. The s flag lets the pattern run across lines, as
  // the rubric sentence and the scenario stand far apart in the prompt.
  ollama.always(asked =>
    /LOCKED rubric.*Scenario 107:/s.test(asked.body.messages.at(-1).content)
      ? { status: 500 }
      : second(asked),
  )
  await expect(request('education:runRemediation', first)).rejects.toThrow('Ollama')
  // The run keeps its failed status after the breakdown, which is what lets the practice be
  // requested again.
  expect(await statusOf(first)).toMatch(/^scenarios-failed/)
  ollama.always(second)
  expect(await request('education:runRemediation', first)).toMatchObject({
    status: 'remediated-passed (criterion: Accuracy, cleared at attempt 2 of 2)',
    cycles: [{ heldOutPassed: false }, { heldOutPassed: true }],
  })

  // Another module is never passed: how it goes on is the user's choice.
  const other = await examined(2)
  ollama.always(failing(105, 107))
  await request('education:runRemediation', other)
  expect(await waiting()).toEqual([['curriculum-failure-choice', other]])
  // The refusal names each module that is still unsettled: 2 awaits the user's choice, and 3 was
  // never run.
  await expect(request('education:graduate', curriculum)).rejects.toThrow(/module 2 .*module 3 /)
  const narrow = (demonstrated: string) =>
    request('education:decideFailure', other, 'graduate-narrowed', {
      demonstrated,
      notDemonstrated: 'Accuracy',
    })
  await expect(narrow('Too short')).rejects.toThrow('NARROWED SCOPE REJECTED')
  await narrow('Names every join by heart')
  expect(await waiting()).toEqual([])
  // The reason given here has to turn up later in what the graduation lists as not demonstrated.
  await request('education:declareModuleNotRun', curriculum, 3, 'No database here')

  expect(await request('education:graduate', curriculum)).toMatchObject({
    status: 'graduated-narrowed-scope',
    scope: {
      demonstrated: expect.stringMatching(/module 1 .*module 2 .*Names every join by heart/),
      notDemonstrated: expect.stringMatching(/No database here.*module 2 .*Accuracy/),
    },
    numbers: { humanAgreement: { allChecks: { checks: 1, verdictAgreementRate: 1 } } },
  })
  await expect(request('education:graduate', curriculum)).rejects.toThrow(
    "status is 'graduated-narrowed-scope'",
  )

  const guidance = (text: string) => buildSkillPromptLayers(ada, text).injectedBodies
  expect(guidance('Write some SQL for me')).toBe('')
  await request('education:authorGraduationSkill', curriculum)
  expect(guidance('Write some SQL for me')).toMatch(/Ask for the room first.*<<<UNTRUSTED STUDY MATERIAL/s)
  // Neither "SQL" inside a longer word nor the everyday word "graduated" may bring the skill into
  // a task.
  expect(guidance('How is MySQL written, and who has graduated?')).toBe('')

  // Ada was autonomous until now. Setting her to supervised leaves the proposal a step to make,
  // from supervised to semi.
  setTrustMode(ada, 'supervised')
  expect(await waiting()).toEqual([['graduation-trust-proposal', curriculum]])
  expect(await request('education:proposeTrustChange', curriculum)).toMatchObject({ to: 'semi' })
  await request('education:resolveTrustProposal', curriculum, 'ratify')
  expect(getAgentTrustStats(ada).trustMode).toBe('semi')
  expect(await waiting()).toEqual([])

  const settled = (await request('approvals:list')).map(({ summary, outcome }) => `${summary} > ${outcome}`)
  // The newest come first. Only four are compared, since approvals settled in earlier tests may
  // follow.
  expect(settled.slice(0, 4)).toEqual([
    'Graduation trust proposal (graduated-narrowed-scope) > Ratified: supervised → semi',
    'Module failure choice: "Accuracy" exhausted after 2 attempts > Graduated with a narrowed scope',
    expect.stringMatching(/^Blind spot-check \(module run .*\) > You gave your points$/),
    'Curriculum ratification: SQL (6 modules, 2 paths) > Ratified: path-a',
  ])
})

test('a subject that is learned again has a lesson of its own, and tasks follow both', async () => {
  const learn = async (guidance: string) => {
    const answer = await request('education:generate', ada, 'Bicycle repair')
    if ('ok' in answer) throw new Error(answer.reason)
    await request('education:ratify', answer.id, 'path-a')
    await request('education:runModule', answer.id, 1)
    // Declaring a module as not run settles it for graduation, even module 1, which was started
    // just before.
    for (const order of [1, 2, 3]) await request('education:declareModuleNotRun', answer.id, order, 'No time')
    await request('education:graduate', answer.id)
    // write is declared further down, which works because learn is first called after both exist.
    return { id: answer.id, ...(await write(answer.id, guidance)) }
  }
  const write = async (id: string, skill: string) => {
    ollama.always(lessons({ plan, skill }))
    return request('education:authorGraduationSkill', id)
  }
  const chains = await learn('Oil the chain.\n\nKNOWN BY: chain*')
  const tyres = await learn('Pump up the tyre.\n\nKNOWN BY: tyre*')
  // Writing the lesson of the first curriculum again must replace its text under the same skill,
  // though a second curriculum on the subject exists by now.
  expect(await write(chains.id, 'Clean the chain.\n\nKNOWN BY: chain*')).toMatchObject({
    skillId: chains.skillId,
  })

  // With the g flag, match returns every lesson found, or null if there is none, hence the
  // toBeNull below.
  const guidance = (text: string) =>
    buildSkillPromptLayers(ada, text).injectedBodies.match(/(Oil|Clean|Pump up) the \w+/g)
  // The subject's name brings in both lessons, "tyres" only the one known by tyre*, and "repair"
  // alone neither.
  expect(guidance('Bicycle repair for beginners')).toEqual(['Clean the chain', 'Pump up the tyre'])
  expect(guidance('Her tyres are flat')).toEqual(['Pump up the tyre'])
  expect(guidance('Go through the basics of our repair plan')).toBeNull()
  for (const { id, skillId } of [chains, tyres]) {
    const { authoredSkill } = await request('education:graduationBriefing', id)
    expect(authoredSkill?.skill_id).toBe(skillId)
  }
})

// C, C++ and C# differ only in their signs, and 会計 has no Latin letters, so a slug made of plain
// letters alone would let subjects collide.
test('no two subjects share a skill', () => {
  const subjects = ['SQL', 'C', 'C++', 'C#', '会計', 'Buchführung', 'Energy labels']
  expect(new Set(subjects.map(slugOf)).size).toBe(subjects.length)
  expect(slugOf('Energy labels')).toBe('energy-labels-graduated')
  // The subject is 480 characters long here, so the slug has to be cut.
  expect(slugOf('our returns '.repeat(40)).length).toBeLessThan(130)
})
