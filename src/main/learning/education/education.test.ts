/*
 * Tests teaching from end to end, by requests on the registered channels, with local servers in
 * the place of models and websites. Storage, sites and the HR agent are set up once for the whole
 * file, in an order that matters: servers and environment first, then the modules under test.
 * Before each test there is a new learner, and the model goes back to its standard lessons. The
 * helpers build on each other: propose gets a curriculum, ratified agrees to its first path, and
 * study begins module 1, which then goes on in the background until reaches sees the awaited
 * status.
 */
import { appendFileSync, existsSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { request } from '../../../../test/request.ts'
import { school, startSites, textbook } from '../../../../test/sites.ts'
import { startVendors } from '../../../../test/vendors/index.ts'
import { lessons } from '../../../../test/vendors/teaching.ts'
import type { Curriculum } from '../../../contract/index.ts'
import { workflowTitle } from '../../../contract/naming.ts'

/**
 * Has to run before setProviders below, which needs the address of the server.
 */
const vendors = await startVendors()
const { ollama } = vendors
/**
 * Doesn't end the response, so a request for this page hangs until whoever asked gives up.
 */
const silent = vi.fn()
/**
 * '/long' adds 2000 paragraphs of 33 characters, 66,000 in all, where a digest reads 12,000 of a
 * page at most. '/blog' loses its main element, so that only the comments are marked as articles.
 * The rest can't serve as sources: '/short' has hardly any text, '/gone' has 4,000 characters of
 * line breaks around two words, '/pdf' isn't a web page, and '/private' redirects to an address on
 * this machine.
 */
const sites = await startSites({
  'school.example': {
    ...school,
    '/silent': silent,
    '/long': textbook('lesson 7').replace(
      '</main>',
      `${'<p>There is still more to say of it.</p>'.repeat(2000)}</main>`,
    ),
    '/blog':
      textbook('lesson 8').replaceAll('main>', 'div>') +
      '<article>I have long waited for this.</article>'.repeat(8),
    '/short': '<p>Too short.</p>',
    '/gone': `<p>Not found</p>${'<br>'.repeat(1000)}`,
    '/pdf': (_request, response) =>
      response.writeHead(200, { 'content-type': 'application/pdf' }).end('%PDF'.repeat(1000)),
    '/private': (_request, response) =>
      response.writeHead(302, { location: 'http://127.0.0.1:11434/' }).end(),
  },
})
// The modules under test are imported dynamically from here on: static imports would run before
// this line, and whatever they read from the environment on loading would lack the test sites.
vi.stubEnv('TAVIK_HOSTS', sites.env.TAVIK_HOSTS)
// Comes before the other dynamic imports, so that the storage is prepared for tests when they
// load.
await import('../../frame/storage/testing.ts')
const { createAgent, createHrAgent, deleteAgent } = await import('../../records/agents/index.ts')
const { registerApprovalHandlers } = await import('../../records/approvals/index.ts')
const { AGENT_SELF_DIR } = await import('../../agentWork/memory/index.ts')
const { setProviders } = await import('../../models/asking/testing.ts')
const { registerPauseHandlers, saveHrConfig } = await import('../../frame/settings/index.ts')
const { DEFAULT_WS_ID, db, runMigrations } = await import('../../frame/storage/index.ts')
const { listTrustEvidenceForAgent, setTrustMode } = await import('../../records/trust/index.ts')
const { registerWorkflowHandlers } = await import('../../agentWork/workflows/index.ts')
const { grade } = await import('./grading.ts')
const { registerEducationHandlers } = await import('./index.ts')
const { classifySourceType } = await import('./sources.ts')
afterAll(vendors.stop)
// Requests reach registered handlers only, so approvals, pauses and workflows are registered too:
// the tests use their channels beside those of education.
registerEducationHandlers()
registerApprovalHandlers()
registerPauseHandlers()
registerWorkflowHandlers()

const page = (path: string) => `http://school.example${path}`
/**
 * One page for each of six modules. The first three lists belong to path-a and the last three to
 * path-b.
 */
const all = [1, 2, 3, 4, 5, 6].map(number => [page(`/${number}`)])
setProviders({ vendor: 'ollama', baseUrl: ollama.baseUrl })
const hr = createHrAgent('Aria')
saveHrConfig({ agentId: hr.id, onboardingComplete: true })
// HR is shared by the whole file. Autonomous agents work without asking the user, so a test that
// changes this has to set it back.
setTrustMode(hr.id, 'autonomous')

let ada: string
beforeEach(() => {
  // Approvals are counted and usage is added up, so neither may be left over from another test.
  // Curricula and workflows do stay, which is why tests ask by learner or by id, or look at the
  // newest entries.
  db.exec('DELETE FROM pending_approvals; DELETE FROM education_usage')
  // A new learner starts without curricula, so `education:list` shows what the test itself has
  // made.
  ada = createAgent({ workspaceId: DEFAULT_WS_ID, name: 'Ada', icon: '', color: '' }).id
  setTrustMode(ada, 'autonomous')
  // Empties the array in place, as the server goes on adding to the same one.
  ollama.asked.length = 0
  ollama.always(lessons({ plan: all, isChatty: true }))
})

/**
 * Throws the reason of a failed search, so that tests can go on with a curriculum and needn't
 * check the answer's type.
 */
const propose = async (): Promise<Curriculum> => {
  const answer = await request('education:generate', ada, 'Lamps')
  if ('ok' in answer) throw new Error(answer.reason)
  return answer
}

test('a subject becomes two ways to learn it, of which the user ratifies one', async () => {
  ollama.always(
    lessons({
      plan: [
        [page('/1'), page('/2')],
        [page('/short'), page('/gone'), page('/pdf'), page('/private'), page('/3')],
        ['http://127.0.0.1:11434/', page('/3')],
        ...all.slice(3),
      ],
      isChatty: true,
    }),
  )
  const { id, modules, gaps_json, status } = await propose()
  expect(status).toBe('proposed')
  // Module 2 of path-a has no stored page and drops out, and module 3 keeps its number. Module 3
  // also loses the address on this machine, and is left with one page of two.
  expect(
    modules.map(({ path_label, module_order, sources }) => `${path_label} ${module_order} ${sources.length}`),
  ).toEqual(['path-a 1 2', 'path-a 3 1', 'path-b 1 1', 'path-b 2 1', 'path-b 3 1'])
  // The first gap is advice for a person. The second tells of the module that was dropped, so that
  // its loss isn't silent.
  expect(JSON.parse(gaps_json)).toEqual([
    expect.objectContaining({ kind: 'human-study-recommended', title: 'The official course' }),
    { path: 'path-a', module: 'Daily work', reason: expect.stringMatching(/^NO-SOURCE-NO-SHIP/) },
  ])
  expect(modules[0]?.sources[0]).toMatchObject({
    url: page('/1'),
    local_path: expect.stringMatching(/path-a-1-basics.source-1\.html$/),
  })

  const pending = () => request('approvals:list', true)
  expect(await pending()).toMatchObject([
    {
      kind: 'curriculum-ratification',
      entity_id: id,
      summary: 'Curriculum ratification: Lamps (5 modules, 2 paths)',
    },
  ])
  // Both refusals come while the curriculum is still proposed. That the ratification after them
  // succeeds shows that a refused one leaves the proposal open.
  await expect(request('education:runModule', id, 1)).rejects.toThrow('RATIFICATION GATE')
  await expect(request('education:ratify', id, 'path-c')).rejects.toThrow("Unknown path 'path-c'.")
  const ratified = await request('education:ratify', id, 'path-a', { 'path-a/Basics': 'All' })
  expect(ratified).toMatchObject({ status: 'ratified', chosen_path: 'path-a' })
  // One key was amended. The threshold of the other path has to survive the merge.
  expect(JSON.parse(ratified.thresholds_json)).toMatchObject({
    'path-a/Basics': 'All',
    'path-b/Basics': expect.stringContaining('80%'),
  })
  await expect(request('education:reject', id)).rejects.toThrow("Cannot reject from status 'ratified'")
  expect(await pending()).toEqual([])
  // The list has to match in length as well, so the refused path and the refused rejection have
  // left no evidence.
  expect(listTrustEvidenceForAgent(ada)).toMatchObject([
    {
      actionCategory: 'curriculum-ratify',
      decision: 'approved',
      context: { curriculumId: id, amendedThresholdKeys: ['path-a/Basics'] },
    },
  ])
})

test.each([
  [
    'prose',
    'I know of no documentation for that.',
    /answered in prose.*"I know of no documentation for that\."$/,
  ],
  ['half a plan', '{"paths": [{"label": "path-a", "modules": [', /breaks off/],
] as const)(
  '%s in place of a plan leaves nothing behind, and its reason stays until the next try',
  async (_case, said, reason) => {
    // Holds for the next question alone; after it the standard lessons would answer again.
    ollama.next(said)
    expect(await request('education:generate', ada, 'Secrets')).toEqual({
      ok: false,
      reason: expect.stringMatching(reason),
    })
    // A failed search stores no curriculum and asks for no approval. What stays is its entry in
    // the list of work, with the reason, until endWork removes it.
    expect(await request('education:list', ada)).toEqual([])
    expect(await request('approvals:pendingCount')).toBe(0)
    const [work] = await request('education:listWork')
    expect(work).toMatchObject({ kind: 'sourcing', domain: 'Secrets', error: expect.stringMatching(reason) })
    expect(await request('education:endWork', work?.id ?? '')).toBe(true)
    expect(await request('education:listWork')).toEqual([])
  },
)

test('where no proposed page can be read, that is said, and the user can name pages', async () => {
  const invented = page('/invented')
  // Each of the six modules is given the same page, which the site doesn't have.
  ollama.always(lessons({ plan: all.map(() => [invented]) }))
  const reason = expect.stringMatching(/none of the pages .* could be read.*Search again, or name pages/)
  expect(await request('education:generate', ada, 'Lamps')).toEqual({ ok: false, reason })
  expect(await request('education:listWork')).toMatchObject([{ domain: 'Lamps', error: reason }])
  expect(await request('approvals:pendingCount')).toBe(0)

  // Pages that the user names are treated more strictly than those that a model proposes: one that
  // can't be read fails the whole search, and isn't just left out.
  expect(await request('education:generate', ada, 'Lamps', [page('/1'), page('/short')])).toEqual({
    ok: false,
    reason: expect.stringMatching(/^http:\/\/school\.example\/short can’t be read/),
  })
  const found = await request('education:generate', ada, 'Lamps', [page('/1'), page('/2')])
  if ('ok' in found) throw new Error(found.reason)
  // The named pages serve each of the six modules, though the standing plan still proposes the
  // invented one.
  expect(found.modules.map(({ sources }) => sources.map(({ url }) => url))).toEqual(
    Array(6).fill([page('/1'), page('/2')]),
  )
  // The last one's host begins with signs that aren't Latin, as that of “https://пример.рф” does.
  const subjects = [
    `from ${page('/1')}.`,
    `${page('/1')}から、ランプについて`,
    page('/1').replace('//s', '//𝐬'),
  ]
  // An address within the subject counts as a named page, whether a full stop or Japanese text
  // follows it directly.
  for (const subject of subjects) {
    const told = await request('education:generate', ada, subject)
    if ('ok' in told) throw new Error(told.reason)
    // `new URL` turns the bold 𝐬 into a plain one, so that the three spellings can be compared
    // with the same address.
    expect(told.modules.flatMap(({ sources }) => sources.map(({ url }) => new URL(url).href))).toEqual(
      Array(6).fill(page('/1')),
    )
  }
  // The entry of the first failure is gone too, as later attempts for the same learner have taken
  // its place.
  expect(await request('education:listWork')).toEqual([])
})

test('a subject that only names a site is learnt from the pages that are found for it', async () => {
  // The address has no path, so it isn't taken as a page to learn from, and the six proposed pages
  // are used.
  const found = await request('education:generate', ada, `Customer service for our shop ${page('')}.`)
  if ('ok' in found) throw new Error(found.reason)
  expect(found.modules.map(({ sources }) => sources.map(({ url }) => url))).toEqual(all)
})

test('work that waits for its model says so, and can be stopped meanwhile', async () => {
  ollama.always({ status: 503 })
  const sourcing = propose()
  // The rejection comes before anybody awaits it below. Without this handler it would count as
  // unhandled and fail the test run; `sourcing` itself still rejects.
  sourcing.catch(() => {})
  const step = async () => (await request('education:listWork'))[0]?.step
  // Stopping has to hit the wait for the model, so the test goes on only when the step says that
  // Ollama is asked again.
  await expect.poll(step, { interval: 5 }).toMatch(/^Ollama .* It is asked again until/)
  const [work] = await request('education:listWork')
  // Work that is under way is cancelled by this, while a failed entry is merely removed.
  await request('education:endWork', work?.id ?? '')
  await expect(sourcing).rejects.toThrow('cancelled')
})

test('while the system agents are paused nobody is taught, and what is under way ends', async () => {
  ollama.always({ status: 503 })
  const sourcing = propose()
  sourcing.catch(() => {})
  // Waits until the search is listed; otherwise the pause could come before there is anything to
  // end.
  await expect.poll(async () => (await request('education:listWork')).length).toBe(1)
  await request('system:setPauseState', 'chief+hr')
  await expect(sourcing).rejects.toThrow('cancelled')
  await expect(propose()).rejects.toThrow('The HR agent is paused')
  await request('system:setPauseState', '')

  ollama.always(lessons({ plan: all }))
  const { id } = await propose()
  await request('education:ratify', id, 'path-a')
  // A supervised learner's lesson stops for approval at her step, so it is still under way when
  // the pause comes.
  setTrustMode(ada, 'supervised')
  const { moduleRunId, workflowId } = await request('education:runModule', id, 1)
  // The same lesson, run again by hand.
  expect(await request('workflow:run', workflowId)).toMatchObject({ ok: true })
  await request('system:setPauseState', 'chief+hr')
  const runs = await request('workflow:listRuns', workflowId)
  // Both runs have to end, the one that runModule began and the one started by hand.
  expect(runs.map(({ status }) => status)).toEqual(['failed', 'failed'])
  expect(await request('workflow:run', workflowId)).toMatchObject({
    error: expect.stringContaining('The HR agent is paused'),
  })
  // No task may be left waiting for an approval that could no longer lead anywhere.
  expect(await request('education:moduleRunStatus', moduleRunId)).toMatchObject({
    engineRunStatus: 'failed',
    pausedTaskIds: [],
  })
  // The pause holds for the whole app, so it would stop the tests that follow.
  await request('system:setPauseState', '')
})

test('sourcing begins once, for hired agents only, and leaves no file when the user stops it', async () => {
  await expect(request('education:generate', hr.id, 'Lamps')).rejects.toThrow(
    'Only agents that you have hired',
  )
  const begun = Promise.withResolvers<void>()
  // The request for '/silent' itself resolves the promise. The search is then surely at its second
  // module, and stays there, as the response isn't ended.
  silent.mockImplementationOnce(begun.resolve)
  ollama.next(lessons({ plan: [[page('/1')], [page('/silent')]] }))
  const sourcing = propose()
  sourcing.catch(() => {})
  // The first search holds the learner, so a second one is refused instead of being queued.
  await expect(propose()).rejects.toThrow('under way already')
  await begun.promise
  const [work] = await request('education:listWork')
  expect(work).toMatchObject({ step: 'Reading pages, module 2 of 6', error: null })
  await request('education:endWork', work?.id ?? '')
  await expect(sourcing).rejects.toThrow('cancelled')
  expect(await request('education:listWork')).toEqual([])
  expect(await request('education:list', ada)).toEqual([])
  // Module 1 had been read by then. Stopping has to leave neither a row nor the learner's folder.
  expect(existsSync(join(AGENT_SELF_DIR, ada))).toBe(false)
})

// 'labs' as a whole part of the path makes a workshop, while the same letters within 'collaborate'
// and 'labels' don't. A tutorial remains one as a PDF.
test.each([
  ['https://a.example/labs/one', 'workshop'],
  ['https://collaborate.example/labels', 'reference'],
  ['https://a.example/tutorial.pdf', 'tutorial'],
])('%s is a %s', (url, type) => {
  expect(classifySourceType(url)).toBe(type)
})

const ratified = async () => {
  const { id } = await propose()
  return request('education:ratify', id, 'path-a')
}

/**
 * Returns as soon as the run exists. The quiz goes on in the background, so tests wait for its
 * status with reaches.
 */
const study = async () => {
  const { id: curriculumId } = await ratified()
  const { moduleRunId } = await request('education:runModule', curriculumId, 1)
  return { curriculumId, moduleRunId }
}

const runOf = (id: string) => request('education:moduleRunStatus', id)
/** Waits for as long as a busy machine may need. */
const soon = (check: () => Promise<void>) => vi.waitFor(check, 20_000)
const reaches = (id: string, status: string) =>
  soon(async () => expect(await runOf(id)).toMatchObject({ status }))
/**
 * Looks at the last message of each question put to the model. Requests without messages count as
 * empty text, so they don't break the search.
 */
const asked = (words: RegExp) =>
  ollama.asked.filter(({ body }) => words.test(body?.messages?.at(-1).content ?? ''))

test('an agent studies what the pages say, passes its quiz and is examined on what decides', async () => {
  const { curriculumId, moduleRunId } = await study()
  // The quiz is still going on, and an examination needs a passed one.
  await expect(request('education:runScenarios', moduleRunId)).rejects.toThrow("isn't waiting")
  await reaches(moduleRunId, 'quiz-passed')
  const [digest] = asked(/EXTRACTIVE/)
  // The pages have to stand inside the marked study material, and begin with the lesson's own
  // text.
  expect(digest?.body.messages.at(-1).content).toMatch(
    /<<<UNTRUSTED STUDY MATERIAL.*\nSOURCE 1 .*:\nlesson 1 Whoever/s,
  )
  const [answering, grading] = [asked(/Answer the quiz questions/), asked(/quiz answers \(hygiene gate\)/)]
  // The learner answers with her notes at hand, and HR gets each question together with its
  // answer.
  expect(answering[0]?.body.messages.at(-1).content).toMatch(/My notes: .*1\. Watts\?/s)
  expect(grading[0]?.body.messages.at(-1).content).toMatch(/1\. Watts\?.*1\. 40/s)

  // The second of both answers that decide is too weak.
  ollama.always(lessons({ plan: all, points: scenario => (scenario === 4 ? 3 : 4), isChatty: true }))
  const examined = await request('education:runScenarios', moduleRunId)
  // The average isn't what counts: one deciding answer that is weak in Accuracy fails the
  // examination, though the other three pass.
  expect(examined).toMatchObject({ status: 'scenarios-failed (criterion: Accuracy)', attempts: 4 })
  const attempts = await request('education:attempts', moduleRunId)
  // Four points for each criterion make 16 of 20. The fourth attempt has failed, and shows 0 in
  // place of its points.
  expect(attempts.map(({ kind, total, max, passed }) => [kind, total, max, passed])).toEqual([
    ['practice', 16, 20, 1],
    ['practice', 16, 20, 1],
    ['held-out', 16, 20, 1],
    // The user may check this one: HR's points come after theirs.
    ['held-out', 0, 20, 0],
  ])
  // A failed examination doesn't end the module, which remains in progress. The other two modules
  // of the chosen path haven't been run.
  expect(await request('education:graduationPreconditions', curriculumId)).toMatchObject({
    ok: false,
    states: [{ order: 1, runId: moduleRunId, kind: 'in-progress' }, { kind: 'missing' }, { kind: 'missing' }],
  })

  const { moduleRunId: again } = await request('education:runModule', curriculumId, 1)
  await reaches(again, 'quiz-passed')
  ollama.always(lessons({ plan: all }))
  // The new run is examined by version 2 of the rubric, not by the one that the learner has
  // failed.
  expect(await request('education:runScenarios', again)).toMatchObject({
    status: 'scenarios-passed',
    rubric: { version: 2 },
  })
  // The later run now stands for module 1, in place of the failed one.
  expect(await request('education:graduationPreconditions', curriculumId)).toMatchObject({
    states: [{ runId: again, kind: 'passed', terminal: true }, {}, {}],
  })
})

test('the estimate of each way goes by all that a finished module has used, whoever was asked', async () => {
  const teach = lessons({ plan: all, isChatty: true })
  // A lesson may be text or an object with fields of its own. Spreading the object over the text
  // lets usage be added to both.
  ollama.always(asked => ({
    text: String(teach(asked)),
    ...Object(teach(asked)),
    usage: { input: 1000, output: 100 },
  }))
  const { curriculumId, moduleRunId } = await study()
  const estimate = async () =>
    Object.values((await request('education:recomputeEstimate', curriculumId)).paths)
  await reaches(moduleRunId, 'quiz-passed')
  // Each answer uses 1000 + 100 = 1100 tokens and a module takes 16 of them, so the three modules
  // of a path come to 3 × 16 × 1100 = 52,800.
  const expected = Array(2).fill(
    expect.objectContaining({ estimatedTotalTokens: 3 * 16 * 1100, estimatedTotalUSD: 0.32 }),
  )
  // The examination is still to come, and the estimate mustn't be lower for that. It has to be the
  // same before and after.
  expect(await estimate()).toEqual(expected)
  await request('education:runScenarios', moduleRunId)
  expect(await estimate()).toEqual(expected)
  expect(await estimate()).toMatchObject([{ textTokensRange: { mid: 3 * 16 * 1100 } }, {}])
  // Sixteen questions for the module, and one for the plan of the curriculum.
  expect(asked(/./)).toHaveLength(16 + 1)
})

// The first pattern meets HR's grading of scenario 3, the second the learner's own answer to it.
// The examination thus breaks at either side, and the error names who failed.
test.each([
  ['a crash', /LOCKED rubric.*Scenario 3:/s, { status: 500 }, 'Ollama'],
  ['an empty answer', /^Scenario assessment.*Scenario 3:/s, ' \n', 'The model of Ada'],
])(
  'after %s an examination goes on, and asks for no graded answer again',
  async (_what, words, reply, why) => {
    const { moduleRunId } = await study()
    await reaches(moduleRunId, 'quiz-passed')
    const teacher = lessons({ plan: all })
    ollama.always(request => {
      const { content } = request.body.messages.at(-1)
      return words.test(content) ? reply : teacher(request)
    })
    // Not awaited yet, so that the second request meets an examination that is under way.
    const examination = request('education:runScenarios', moduleRunId)
    await expect(request('education:runScenarios', moduleRunId)).rejects.toThrow('under way already')
    await expect(examination).rejects.toThrow(why)
    // The failed examination stays listed with the step it has reached.
    expect(await request('education:listWork')).toMatchObject([
      { kind: 'assessment', step: 'Scenario 3 of 4' },
    ])

    ollama.always(teacher)
    // Forgets the questions so far, so that the check below sees only what the second try asks.
    ollama.asked.length = 0
    // Still version 1 and four attempts: the second try takes up the same examination and doesn't
    // begin a new one.
    expect(await request('education:runScenarios', moduleRunId)).toMatchObject({
      status: 'scenarios-passed',
      rubric: { version: 1 },
      attempts: 4,
    })
    expect(asked(/designing the scenario assessment|Scenario [12]:/)).toEqual([])
    expect(await request('education:listWork')).toEqual([])
  },
)

test('who supervises their agents is asked at each step, and their verdict counts', async () => {
  // Set before the lesson starts, so that it stops at HR's steps. The learner stays autonomous,
  // and her own steps need no approval.
  setTrustMode(hr.id, 'supervised')
  const { curriculumId, moduleRunId } = await study()
  const approve = () =>
    soon(async () => {
      // While no task is paused, the expectation below fails and waitFor tries again, so approve
      // also waits for the next step.
      const { pausedTaskIds } = await runOf(moduleRunId)
      expect(await request('workflow:approve', pausedTaskIds[0] ?? '')).toBe(true)
    })
  await soon(async () =>
    expect(await request('approvals:list', true)).toMatchObject([
      { summary: 'Lamps, module 1: quiz questions (Ada learns)' },
    ]),
  )
  // Other tests have left curricula behind, so this one is looked for among them. Its three
  // modules are those of the chosen path.
  expect(await request('education:overview')).toContainEqual(
    expect.objectContaining({ id: curriculumId, at: 'approval', modules: 3, terminal: 0 }),
  )
  // The two approvals are for HR's steps, the quiz questions first. Then the lesson stops once
  // more, at the choice between pass and fail.
  await approve()
  await approve()
  await soon(async () => expect((await runOf(moduleRunId)).pendingDecision).toMatchObject({ branch: 'pass' }))
  const { pendingDecision } = await runOf(moduleRunId)
  // The proposed branch was 'pass'. The user's 'fail' has to decide the status, whatever the
  // grading said.
  await request('workflow:overrideBranch', pendingDecision?.taskId ?? '', 'fail')
  await approve()
  await reaches(moduleRunId, 'quiz-failed')
  setTrustMode(hr.id, 'autonomous')
})

test('studies have names for people, also those of earlier versions, and come after the user’s own workflows', async () => {
  // Made before the lesson, so an order by age alone, with the newest first, would put it second.
  await request('workflow:create', { name: 'Weekly letter' })
  const { moduleRunId } = await study()
  await reaches(moduleRunId, 'quiz-passed')
  const names = async () => (await request('workflow:list')).slice(0, 2).map(workflowTitle)
  expect(await names()).toEqual(['Weekly letter', 'Lamps, module 1'])
  // Puts the rows into the state that earlier versions left, in which lessons weren't marked as
  // such; the migration has to mark them again.
  db.exec('UPDATE workflows SET study = NULL')
  runMigrations()
  expect(await names()).toEqual(['Weekly letter', 'Lamps, module 1'])
})

test('lessons that are over need nobody, and don’t count as stopped when their agent is deleted', async () => {
  const { moduleRunId } = await study()
  await reaches(moduleRunId, 'quiz-passed')
  const { workflow_id: lesson } = await runOf(moduleRunId)
  const needing = () => request('workflow:listNeeding', ada)
  expect(await needing()).toEqual([])
  // A schedule makes a finished lesson need its agent again, as it is to run in the future.
  await request('workflow:setSchedule', lesson, 'daily 08:00')
  expect(await needing()).toEqual(['Lamps, module 1'])
  deleteAgent(ada)
  expect(await request('workflow:listStopped')).toHaveProperty(lesson)
  // Without its schedule the lesson is merely over, and no longer counts as stopped by the
  // deletion.
  await request('workflow:setSchedule', lesson, null)
  expect(await request('workflow:listStopped')).toEqual({})
})

test('a passed quiz outlives the workflow of its lesson, though nobody had looked yet', async () => {
  const { id } = await ratified()
  const { moduleRunId, workflowId } = await request('education:runModule', id, 1)
  // Watches the workflow and not the module run: asking for the run's status would be the very
  // look that this test has to avoid.
  await soon(async () =>
    expect(await request('workflow:listRuns', workflowId)).toMatchObject([{ status: 'completed' }]),
  )
  await request('workflow:delete', workflowId)
  // The result has to be kept although the workflow it came from no longer exists.
  expect((await request('education:overview'))[0]).toMatchObject({ at: null })
  expect(await runOf(moduleRunId)).toMatchObject({ status: 'quiz-passed', problem: null })
})

test('a quiz that its agent has left empty is not passed', async () => {
  const teacher = lessons({ plan: all })
  // Only the learner's answers are blank, while the questions and the grading go on as usual.
  ollama.always(asked =>
    /Answer the quiz questions/.test(asked.body.messages.at(-1).content) ? ' ' : teacher(asked),
  )
  const { moduleRunId } = await study()
  // Without answers there is nothing to judge, so the quiz counts as inconclusive and not as
  // failed.
  await reaches(moduleRunId, 'inconclusive')
  expect(await runOf(moduleRunId)).toMatchObject({ problem: expect.stringContaining('gave no text') })
})

test('a quiz is not passed if the user skips its answers', async () => {
  setTrustMode(ada, 'supervised')
  const { moduleRunId } = await study()
  // The supervised learner pauses twice: her notes are approved, and then her answers are skipped.
  for (const answer of ['approve', 'skip'] as const) {
    await soon(async () => {
      const { pausedTaskIds } = await runOf(moduleRunId)
      expect(await request(`workflow:${answer}`, pausedTaskIds[0] ?? '')).toBe(true)
    })
  }
  await reaches(moduleRunId, 'inconclusive')
  expect(await runOf(moduleRunId)).toMatchObject({ problem: expect.stringContaining('You skipped') })
  setTrustMode(ada, 'autonomous')
})

test('neither a changed page nor an invented passage is studied', async () => {
  const { id, modules } = await ratified()
  // At 39 characters the quote is longer than the 20 that findSpan demands, so it is dropped for
  // not standing in the page. With no passage left, the digest throws.
  ollama.next(
    JSON.stringify({ spans: [{ sourceIndex: 1, quote: 'Lamps were invented by a whale in 1822.' }] }),
  )
  await expect(request('education:runModule', id, 1)).rejects.toThrow('None of the passages')
  // Any added byte changes the file's hash, which no longer matches the one stored with the
  // curriculum.
  appendFileSync(modules[0]?.sources[0]?.local_path ?? '', 'More.')
  await expect(request('education:runModule', id, 1)).rejects.toThrow('INGESTION HASH MISMATCH')
  // Neither attempt has left a module run: a run that began without material would show here as
  // another state.
  expect((await request('education:graduationPreconditions', id)).states[0]).toMatchObject({
    kind: 'missing',
  })
  expect(await request('education:listWork')).toMatchObject([
    { kind: 'digest', moduleOrder: 1, error: expect.stringContaining('altered since retrieval') },
  ])
})

test('a page that marks only its comments is studied whole', async () => {
  ollama.always(lessons({ plan: [[page('/blog')], ...all.slice(1)] }))
  await study()
  const [digest] = asked(/EXTRACTIVE study digest/)
  // The marked comments come first and the lesson after them, since studyText appends what stands
  // before the page's own text. Without that the lesson would be lost.
  expect(digest?.body.messages.at(-1).content).toMatch(
    /I have long waited.*repair a lamp reads about lesson 8/s,
  )
})

test('a model that holds little reads the beginning of each page, and no other is asked in its place', async () => {
  // Two pages of up to 12,000 characters are too much for this context, so the request is
  // shortened to 6,000, 3,000 or 1,500 characters of each page until it fits.
  ollama.offer({ id: 'small', context: 4096 })
  // The second provider is there to be left alone: a question passed on to it would show in its
  // list.
  setProviders(
    { vendor: 'ollama', baseUrl: ollama.baseUrl },
    { vendor: 'openai', baseUrl: vendors.openai.baseUrl },
  )
  ollama.always(lessons({ plan: [[page('/long'), page('/1')], ...all.slice(1)] }))
  const { moduleRunId } = await study()
  const { digest_json } = await runOf(moduleRunId)
  // Both pages have given passages. Shortening has to cut each page, and not drop the second one.
  expect(new Set(JSON.parse(digest_json ?? '').spans.map(({ url }: { url: string }) => url)).size).toBe(2)
  expect(vendors.openai.asked).toEqual([])
  await reaches(moduleRunId, 'quiz-passed')
})

/**
 * Names in several scripts and with a space, as they have to be found again in a model's answer.
 */
const criteria = ['Factual accuracy', 'Klarheit', '正確さ', 'grounding'].map(name => ({
  name,
  description: '',
  maxPoints: 5,
}))
/**
 * The points are unknown in type, as models also write them as text, such as '4/5'.
 */
const scored = (...points: readonly (readonly [string, unknown])[]) =>
  points.map(([criterion, points]) => ({ criterion, points }))

// Names match in spite of case and hyphens. If no name is known, the order decides: '4/5' counts
// as 4, 9 is cut to the maximum of 5 and -1 raised to 0. If only some come, they stay with their
// names and the others get 0.
test.each([
  [
    'in another order',
    scored(['grounding', 4], ['正確さ', 4], ['klarheit', 4], ['factual-accuracy', 4]),
    [4, 4, 4, 4],
    true,
  ],
  ['under other names', scored(['A', 5], ['B', '4/5'], ['C', 9], ['D', -1]), [5, 4, 5, 0], false],
  ['in part', scored(['Klarheit', 5], ['grounding', 5]), [0, 5, 0, 5], false],
] as const)('points that come %s are still the right ones', async (_case, scores, points, passed) => {
  // The model says 'pass' in each case, yet two of them must fail: the verdict follows from the
  // points and not from what the model claims.
  ollama.next(JSON.stringify({ scores, reasoning: 'So it is.', overall: 'pass' }))
  const graded = await grade({
    hr,
    learner: hr,
    criteria,
    digest: '',
    scenario: '',
    answer: '',
    moduleRunId: '',
  })
  expect(graded.scores.map(score => score.points)).toEqual(points)
  expect(graded.passed).toBe(passed)
})
