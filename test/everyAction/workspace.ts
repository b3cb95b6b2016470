/*
 * Builds the crowded workspace in which the stories of `perform` act. Agents, providers, skills
 * and notes go through the running application, which gives agents their ids; the bulk is then
 * written straight into its database in one transaction, using those ids. After that the page is
 * reloaded and some workflows are started, so that runs are in progress when the first action
 * comes. Names are near doubles on purpose, while the ids stay readable and constant, because the
 * comparison in `changes.ts` prints such ids as they are.
 */
import { createHash } from 'node:crypto'
import { DatabaseSync } from 'node:sqlite'
import type { TrustMode } from '../../src/contract/index.ts'
import type { App } from '../app.ts'
import type { AppWindow } from '../window.ts'
import { run } from '../workflow.ts'

/**
 * One fixed moment for the rows, so that nothing in them depends on when the story runs.
 */
const TIME = '2026-03-05T14:07:09.123Z'
const WORKSPACE = { workspace_id: 'ws-default' }

type Row = Readonly<Record<string, string | number | null>>

/**
 * Fills the workspace as it is after a year of use: a hundred tasks, and of everything else at least two that look much
 * alike. The ids are readable, so that a story can say which of them it means.
 */
export async function fillWorkspace(app: App): Promise<AppWindow> {
  const first = await app.window()
  // The application makes up the agents' ids, so they are handed out of the page for the rows that
  // refer to them. Ada and Adam are autonomous by default; Ben is supervised, and the steps meant
  // to wait for the user are his.
  const { ada, adam, aria, ben } = await first.page.evaluate(async () => {
    const { agents, chief, hr, providers } = window.tavik
    await chief.saveConfig({ onboardingComplete: true })
    const { agentId: aria } = await hr.saveConfig({ agentName: 'Aria', onboardingComplete: true })
    const hire = async (name: string, mode: TrustMode = 'autonomous') => {
      const role = { jobTitle: 'Clerk', department: 'sales', primaryResponsibility: '', expertiseTags: [] }
      const own = { workspaceId: 'ws-default', name, icon: '', color: '#4A9EFF', role }
      const { agent } = await agents.create(own)
      await agents.setTrustMode({ agentId: agent.id, mode })
      return agent.id
    }
    for (const name of ['Ollama', 'Ollama in the shop']) {
      const own = { vendor: 'ollama', name, type: 'local', defaultModel: 'llama3.2:latest' } as const
      await providers.add({ ...own, enabled: true }, '')
    }
    return { ada: await hire('Ada'), adam: await hire('Adam'), ben: await hire('Ben', 'supervised'), aria }
  })

  // Has to come before the transaction: the `UPDATE` at its end renames the skills that are
  // installed here.
  await addSkills(app, first, ada, adam)

  // The application is running on the same file, so a lock of its own is waited out for up to five
  // seconds instead of failing at once.
  const database = new DatabaseSync(app.home.inside('DuvevOV/workspace/duvevov.db'), { timeout: 5000 })
  // Values are bound, but table and column names go into the SQL as they stand, so they must come
  // from this code. The keys of the row decide the columns.
  const insert = (table: string, row: Row) => {
    const names = Object.keys(row)
    const places = names.map(() => '?').join(', ')
    database
      .prepare(`INSERT INTO ${table} (${names.join(', ')}) VALUES (${places})`)
      .run(...Object.values(row))
  }
  // The application sees all of the rows or none. `node:sqlite` enforces declared foreign keys by
  // default, so keep the order in which a row follows those it refers to.
  database.exec('BEGIN')
  addTasks(app, insert, ada)
  addProjects(insert)
  addWorkflows(insert, ada, ben)
  addCurricula(app, insert, ada, aria ?? '')
  addOthers(insert, ada, adam)
  // Gives the installed skills ids that a story can name. Captions are installed for both Ada and
  // Adam, so the agent's name is needed to keep the two ids apart.
  database.exec(
    `UPDATE installed_skills SET id = skill_id || ' of ' || (SELECT name FROM agents WHERE id = agent_id)`,
  )
  database.exec('COMMIT')
  database.close()

  // The rows were written behind the page's back; loading it anew makes it start from them.
  await first.page.evaluate(() => location.reload())
  const main = await app.window()
  // The reload discards the page's globals, so the player has to be there again before it can be
  // told to reduce motion.
  await main.page.waitForFunction(() => window.__tvkPlayer)
  await main.page.evaluate(() => window.__tvkPlayer.setReducedMotion(true))
  // Started one after another. `mail-4` is in `WAITING` already, so it is run twice and has two
  // runs, where the other mails have one.
  for (const id of [...WAITING, 'mail-4', 'choice']) await run(main, id)
  return main
}

type Insert = (table: string, row: Row) => void

/**
 * `more` is spread last and so can override or extend the common columns, as the films do with
 * `artifact_path`.
 */
function addTasks(app: App, insert: Insert, agent_id: string): void {
  const add = (id: string, text: string, status: string, more: Row = {}) =>
    insert('tasks', {
      ...{ id, ...WORKSPACE, text, status, agent_id, agent_name: 'Ada', created_at: TIME },
      ...more,
    })
  // Every twentieth task has failed: 20, 40, 60, 80 and 100, which makes 5 errors and 95 done.
  for (let n = 1; n <= 100; n++) {
    add(`count-${n}`, `Count the lamps of shop ${n}`, n % 20 === 0 ? 'error' : 'done')
  }
  for (const n of [1, 2]) {
    // The row holds the absolute path within this story's home, and the file is written there too,
    // so that the film can really be found.
    const artifact_path = app.home.inside(`DuvevOV/artifacts/shop-${n}.mp4`)
    app.home.write(`DuvevOV/artifacts/shop-${n}.mp4`, 'A film')
    add(`film-${n}`, `Film the window of shop ${n}`, 'done', { artifact_path })
    add(`mistake-${n}`, `Paint shop ${n} black`, 'deleted', { deleted_at: TIME })
  }
}

function addProjects(insert: Insert): void {
  for (const [id, name] of Object.entries({ orrin: 'Orrin & Vale', orrinson: 'Orrinson' })) {
    insert('clients', { id, name })
  }
  // Two projects are called Lamps, one without a client and one of Orrin's, so the name alone
  // doesn't say which is meant.
  const projects = { lamps: [null, 'Lamps'], 'orrin-lamps': ['orrin', 'Lamps'], shades: [null, 'Shades'] }
  for (const [id, [client_id = null, name = '']] of Object.entries(projects)) {
    insert('projects', { id, client_id, name })
  }
}

function addWorkflows(insert: Insert, ada: string, ben: string): void {
  // Inserts the workflow at once and returns a function that adds steps to it. A step's id is the
  // workflow's id and its order, such as `offer-2`; the edges below are built on that pattern.
  const draw = (id: string, name: string, status = 'active', created_at = TIME) => {
    insert('workflows', { id, name, status, created_at })
    return (step_order: number, called: string, node_type: string, canvas_x: number, agent_id = ada) => {
      const text = { name: called, instruction_template: called, node_type }
      const where = { workflow_id: id, step_order, canvas_x, canvas_y: 200 }
      insert('workflow_steps', { id: `${id}-${step_order}`, agent_id, ...text, ...where })
    }
  }
  const add = (id: string, ...about: [name: string, status: string, created_at?: string]) => {
    const step = draw(id, ...about)
    step(1, 'Count the lamps', 'action', 200)
    step(2, 'Is it enough?', 'decision', 500)
    step(3, 'Order lamps', 'action', 800)
    const from_step_id = `${id}-2`
    insert('workflow_step_edges', {
      id: `${id}-yes`,
      from_step_id,
      to_step_id: `${id}-3`,
      branch_label: 'No',
    })
    insert('workflow_step_edges', { id: `${id}-begin`, from_step_id: `${id}-1`, to_step_id: from_step_id })
  }
  add('report-1', 'Weekly report', 'active')
  // Has the same name and steps as `report-1` and differs in its id and in being created a week
  // later, on 12 instead of 5 March.
  add('report-2', 'Weekly report', 'active', '2026-03-12T14:07:09.123Z')
  add('offer', 'Offer', 'active')
  add('draft-1', 'Answer enquiries', 'draft')
  add('draft-2', 'Answer enquiries again', 'draft')
  for (const id of WAITING) {
    const step = draw(id, 'Mail the customers')
    // The step belongs to Ben, who is supervised, and its text contains the workflow's id, which
    // tells the four mails apart.
    step(1, `Write ${id}`, 'action', 200, ben)
  }
  const step = draw('choice', 'Choose a lamp')
  // `perform` has the model answer "Yes" to a message that contains exactly this question, and
  // leaves other requests open. Changing the wording here would leave the decision without an
  // answer.
  step(1, 'Is it red?', 'decision', 200, ben)
  for (const [order, label] of [
    [2, 'Yes'],
    [3, 'No'],
  ] as const) {
    step(order, `Say ${label}`, 'action', 500)
    // Both edges leave the decision: `choice-Yes` leads to step 2 and `choice-No` to step 3.
    const ends = { from_step_id: 'choice-1', to_step_id: `choice-${order}` }
    insert('workflow_step_edges', { id: `choice-${label}`, ...ends, branch_label: label })
  }
}

/** Workflows with the same name, each with a run that waits for the user. */
const WAITING = ['mail-1', 'mail-2', 'mail-3', 'mail-4']

const NO_CHECKS = { checks: 0 }
const NUMBERS = JSON.stringify({
  rubricScore: { value: 0.9 },
  humanAgreement: { allChecks: NO_CHECKS, excludingDefectExposureChecks: NO_CHECKS },
  postGraduationDefectRate: { value: null },
})
const hashOf = (text: string) => createHash('sha256').update(text).digest('hex')

const SUBJECTS = ['Candles for shops', 'Tables', 'Chairs']

/** Adds three approvals of each kind, as they come from studies and graduations. */
function addCurricula(app: App, insert: Insert, agent_id: string, hr_agent_id: string): void {
  // The id joins kind and entity, as in `spot-check check-0`, so an entity can have one approval
  // of a kind.
  const wait = (kind: string, entity_id: string) =>
    insert('pending_approvals', {
      ...{ id: `${kind} ${entity_id}`, kind, entity_table: '', entity_id, summary: kind, created_at: TIME },
    })
  const page = 'Whoever wants to mount a lamp reads this first.'
  app.home.write('page.html', page)
  // The hash is taken from the same string that is written to the file. The two must agree, so
  // change the text in `page` and nowhere else.
  const source = {
    url: 'https://school.example/1',
    local_path: app.home.inside('page.html'),
    hash: hashOf(page),
  }
  const criteria = JSON.stringify([{ name: 'Colour', description: 'Is right', maxPoints: 5 }])
  // Each subject gets seven curricula, four module runs and four approvals, one of each kind. The
  // index ends their ids, so the candles have `proposed-0` and the chairs `proposed-2`.
  for (const [n, domain] of SUBJECTS.entries()) {
    // Adds a curriculum with one module and one source, and returns its id so that calls can be
    // nested. The module's `path_label` equals `chosen_path`, which puts it on the path that was
    // chosen.
    const curriculum = (state: string, status: string) => {
      const id = `${state}-${n}`
      insert('curricula', { id, agent_id, domain, status, chosen_path: 'a', created_at: TIME })
      insert('curriculum_modules', {
        ...{ id: `module-${id}`, curriculum_id: id, path_label: 'a', module_order: 1, title: 'Basics' },
        ...{
          objectives_json: '[]',
          practice_tier: 1,
          assessment_design: '',
          threshold: '',
          created_at: TIME,
        },
      })
      const from = { id: `source-${id}`, module_id: `module-${id}`, ...source }
      insert('curriculum_sources', { ...from, retrieved_at: TIME, provenance_class: 'official' })
      return id
    }
    // The ids are derived, not looked up: the run of `failed-0` is `run-failed-0` and points to
    // `module-failed-0`, which `curriculum` must have inserted before.
    const run = (curriculum_id: string, status: string) => {
      const id = `run-${curriculum_id}`
      insert('curriculum_module_runs', {
        ...{ id, curriculum_id, module_id: `module-${curriculum_id}`, workflow_id: '', run_id: '', status },
        ...{ learner_agent_id: agent_id, hr_agent_id, ingestion_json: '{}', created_at: TIME },
      })
      return id
    }
    // What an approval refers to depends on its kind: here it is the curriculum, for a failure the
    // module run, for a spot check the check, and for a graduation the curriculum again.
    wait('curriculum-ratification', curriculum('proposed', 'proposed'))
    curriculum('begun', 'ratified')
    run(curriculum('quizzed', 'ratified'), 'quiz-passed')
    run(curriculum('flunked', 'ratified'), 'scenarios-failed (criterion: Colour)')
    const failed = 'failed (criterion: Colour, attempts exhausted: 3)'
    wait('curriculum-failure-choice', run(curriculum('failed', 'ratified'), failed))

    // The rubric, the attempt and the check hang together by id. The rubric names
    // `module-examined-0` literally, so renaming the state `examined` means changing it there as
    // well.
    const examined = run(curriculum('examined', 'ratified'), 'scenarios-passed')
    const rubric = { rubric_id: `rubric-${n}`, rubric_version: 1 }
    insert('curriculum_rubrics', {
      ...{ id: rubric.rubric_id, module_id: `module-examined-${n}`, version: 1 },
      ...{ criteria_json: criteria, created_at: TIME },
    })
    insert('curriculum_scenario_attempts', {
      ...{ id: `attempt-${n}`, module_run_id: examined, ...rubric, scenario_n: 4, kind: 'held-out' },
      ...{
        author_agent_id: agent_id,
        grader_agent_id: hr_agent_id,
        scenario_prompt: 'Choose',
        answer: 'Red',
      },
      ...{ scores_json: '[]', grader_reasoning: '', total: 5, max: 5, passed: 1, created_at: TIME },
    })
    insert('curriculum_spot_checks', {
      ...{ id: `check-${n}`, module_run_id: examined, attempt_id: `attempt-${n}`, ...rubric },
      ...{ requested_under: '', grader_scores_json: '[]', created_at: TIME },
    })
    wait('spot-check', `check-${n}`)

    const graduated = curriculum('graduated', 'graduated')
    insert('curriculum_graduations', {
      ...{ id: `graduation-${n}`, curriculum_id: graduated, graduated_at: TIME, numbers_json: NUMBERS },
      scope_json: JSON.stringify({ demonstrated: 'Basics', notDemonstrated: 'The rest' }),
      evidence_json: JSON.stringify({ moduleRuns: [] }),
    })
    wait('graduation-trust-proposal', graduated)
  }
}

function addOthers(insert: Insert, ada: string, adam: string): void {
  // Both flags share this: Adam is the source and Ada the target, so just the id and the entry
  // differ.
  const flag = { source_agent_id: adam, target_agent_id: ada, reason: 'Nobody said so', created_at: TIME }
  insert('agent_anomaly_flags', { id: 'yellow', flagged_entry: 'Lamps are yellow', ...flag })
  insert('agent_anomaly_flags', { id: 'green', flagged_entry: 'Lamps are green', ...flag })
  for (const [id, title] of Object.entries({ dawn: 'Mornings', dusk: 'Evenings' })) {
    insert('chief_sessions', { id, title, created_at: TIME, updated_at: TIME })
    const said = { session_id: id, role: 'user', content: `Good ${title}`, created_at: TIME }
    insert('chief_conversations', { id: `said-${id}`, ...said })
  }
  for (const [id, title] of Object.entries({ fair: 'Lamp fair', call: 'Supplier call' })) {
    // Far enough ahead that the meetings are still to come whenever the story runs.
    const times = { starts_at: '2999-03-05T14:00:00.000Z', ends_at: '2999-03-05T15:00:00.000Z' }
    insert('armed_joins', { id: `join-${id}`, event_id: id, title, ...times, mode: 'virtual' })
  }
  for (const alias of ['Zoom', 'Zoom of the shop']) {
    const zoom = { platform_id: 'zoom', platform_name: 'Zoom', category: 'communication' }
    // Makes `zoom` and `zoom-of-the-shop` of the two aliases.
    const id = alias.toLowerCase().replaceAll(' ', '-')
    insert('platform_credentials', {
      id,
      ...WORKSPACE,
      ...zoom,
      auth_type: 'oauth2',
      alias,
      created_at: TIME,
    })
  }
}

/** Adds the notes, the second workspace, the skills and what was proposed of them. */
async function addSkills(app: App, main: AppWindow, ada: string, adam: string): Promise<void> {
  // The folders must exist before `install` is asked for them by name below.
  for (const name of ['captions', 'caption-texts']) {
    app.home.write(`DuvevOV/config/local-skills/${name}/SKILL.md`, `How to write ${name}`)
  }
  // The function runs in the page and can't see variables of the test, so the ids and the path are
  // passed as arguments.
  await main.page.evaluate(
    async ([ada, adam, home]) => {
      const { skillsLib, workspaces } = window.tavik
      for (const id of ['captions', 'caption-texts']) await skillsLib.install(ada, 'local-folder', id)
      await skillsLib.install(adam, 'local-folder', 'captions')
      for (const name of ['Shop', 'Shop of Ben']) await workspaces.create(home, name)
    },
    [ada, adam, app.home.path] as const,
  )
  for (const query of ['alt texts', 'alt texts in French', 'slogans']) {
    // A query such as "alt texts in French" becomes the candidate `a/b/alt-texts-in-French`, so
    // the three proposals have different ids.
    const id = `a/b/${query.replaceAll(' ', '-')}`
    await app.call('approvals', 'addAcquisitionSet', 'talk', {
      query,
      agentName: 'Ada',
      candidates: [{ id, installs: null, fileCount: 1, audits: [], catalogHashComparison: '' }],
      triage: { route: 'both', coverageScore: 0.5, reason: '' },
    })
  }
  for (const [title, text] of Object.entries({ Prices: 'A lamp is 40 euros', 'Prices in May': 'Now 50' })) {
    const note = { taskId: 'user', taskText: title, summary: text, keyFacts: [], tags: [], connections: [] }
    const names = { agentName: 'Ada', managerName: 'Mem', scope: { type: 'default' }, createdAt: TIME }
    await app.call('memory', 'writeVaultNote', { ...note, ...names })
  }
}
