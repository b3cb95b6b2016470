/*
 * Starts the application, fills its workspace with a hundred tasks and twelve waiting approvals,
 * and checks that actions dispatched by name reach the right card and leave begun text alone.
 * Tasks are created through the application's own calls, while approvals are inserted straight
 * into its database. The index of a subject ends the ids of its records, so an action that names
 * “tables” must end at a control whose id ends with 1. Texts begun in three views near the start
 * are read again at the very end, after the actions in between had a chance to overwrite them.
 */
import { DatabaseSync } from 'node:sqlite'
import { expect } from 'vitest'
import { withoutMarks } from '../src/contract/workOf.ts'
import { type CapabilityDescriptor, listDescriptors } from '../src/main/chief/capabilities/catalogue/index.ts'
import type { App } from './app.ts'
import { act, context, meetKaelo } from './chief.ts'
import { hire } from './hire.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'

const { addresses } = await startVendors()
const story = storyWith(() => ({ addresses, fromSources: true }))

const SUBJECTS = ['Candles for shops', 'Tables', 'Chairs']
const TIME = '2026-03-05T14:07:09.123Z'

/**
 * Adds three approvals of each kind, as they come from studies and graduations. The ids of their records end with the
 * number of the subject.
 */
function fillApprovals(app: App, agentId: string): void {
  const database = new DatabaseSync(app.home.inside('DuvevOV/workspace/duvevov.db'))
  // Turns the keys of a row into column names and binds its values. Both come from the same
  // object, so their order agrees: a row with id and kind gives “(id, kind) VALUES (?, ?)”.
  const insert = (table: string, row: Record<string, string | number>) => {
    const names = Object.keys(row)
    const places = names.map(() => '?').join(', ')
    database
      .prepare(`INSERT INTO ${table} (${names.join(', ')}) VALUES (${places})`)
      .run(...Object.values(row))
  }
  // The id joins kind and record, as in “spot-check check-1”, so approvals of different kinds
  // can't collide. The record itself has to be inserted by the caller.
  const wait = (kind: string, entity_id: string) =>
    insert('pending_approvals', {
      ...{ id: `${kind} ${entity_id}`, kind, entity_table: '', entity_id, summary: kind, created_at: TIME },
    })
  const criteria = JSON.stringify([{ name: 'Colour', description: 'Is right', maxPoints: 5 }])
  for (const [n, domain] of SUBJECTS.entries()) {
    // Inserts a curriculum with a single module on path “a”, the path that it has chosen. The ids
    // follow from state and subject: “proposed” for Tables gives proposed-1 and module-proposed-1.
    const curriculum = (state: string, status: string) => {
      const id = `${state}-${n}`
      insert('curricula', { id, agent_id: agentId, domain, status, chosen_path: 'a', created_at: TIME })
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
      return id
    }
    // Needs an id returned by curriculum(), since the module's id is derived from it: failed-1
    // gives run-failed-1, which points to module-failed-1.
    const run = (curriculum_id: string, status: string) => {
      const id = `run-${curriculum_id}`
      insert('curriculum_module_runs', {
        ...{ id, curriculum_id, module_id: `module-${curriculum_id}`, workflow_id: '', run_id: '', status },
        ...{ learner_agent_id: agentId, hr_agent_id: agentId, ingestion_json: '{}', created_at: TIME },
      })
      return id
    }
    wait('curriculum-ratification', curriculum('proposed', 'proposed'))
    const failed = 'failed (criterion: Colour, attempts exhausted: 3)'
    wait('curriculum-failure-choice', run(curriculum('failed', 'ratified'), failed))

    // A spot check needs a chain of records: a run, a rubric for its module, an attempt graded by
    // that rubric, and the check that points to all three. The attempt has 5 of 5 points, which
    // fits the single criterion with its maximum of 5.
    const examined = run(curriculum('examined', 'ratified'), 'scenarios-passed')
    const rubric = { rubric_id: `rubric-${n}`, rubric_version: 1 }
    const module_id = `module-examined-${n}`
    insert('curriculum_rubrics', {
      id: rubric.rubric_id,
      module_id,
      version: 1,
      criteria_json: criteria,
      created_at: TIME,
    })
    insert('curriculum_scenario_attempts', {
      ...{ id: `attempt-${n}`, module_run_id: examined, ...rubric, scenario_n: 4, kind: 'held-out' },
      ...{ author_agent_id: agentId, grader_agent_id: agentId, scenario_prompt: 'Choose one', answer: 'Red' },
      ...{ scores_json: '[]', grader_reasoning: '', total: 5, max: 5, passed: 1, created_at: TIME },
    })
    insert('curriculum_spot_checks', {
      ...{ id: `check-${n}`, module_run_id: examined, attempt_id: `attempt-${n}`, ...rubric },
      ...{ requested_under: '', grader_scores_json: '[]', created_at: TIME },
    })
    wait('spot-check', `check-${n}`)

    const graduated = curriculum('graduated', 'graduated')
    insert('curriculum_graduations', {
      ...{ id: `graduation-${n}`, curriculum_id: graduated, graduated_at: TIME, numbers_json: '{}' },
      scope_json: JSON.stringify({ demonstrated: 'Basics', notDemonstrated: 'The rest' }),
      evidence_json: JSON.stringify({ moduleRuns: [] }),
    })
    // This approval names the curriculum and not the graduation, so its control ends with
    // graduated-1 rather than graduation-1.
    wait('graduation-trust-proposal', graduated)
  }
  database.close()
}

/** Actions on one of several cards, with their parameters and the control with which they end. */
const CARDS: readonly (readonly [id: string, params: object, last: string])[] = [
  ['curriculum.reject', { curriculum: 'tables', reason: 'We sell none' }, 'curriculumGate.reject.proposed-1'],
  ['curriculum.ratify', { curriculum: 'chairs' }, 'curriculumGate.ratify.proposed-2'],
  [
    'curriculum.decideFailure',
    { module: 'tables', choice: 'graduate-narrowed' },
    'failureChoice.graduate-narrowed.run-failed-1',
  ],
  ['spotcheck.submit', { check: 'tables' }, 'spotCheck.submit-my-scores.check-1'],
  ['trust.resolve', { proposal: 'tables', decision: 'decline' }, 'trustProposal.decline.graduated-1'],
]

/** By field: the view in which it stands, and the text that the user has begun. */
const BEGUN = {
  'app.dispatch-a-task-to-your-agents-shi': ['telemetry', 'Write a letter to'],
  'teach.domain': ['teach', 'How to fold'],
  'app.note-body': ['memory', 'The key is'],
} as const

story(
  'in a full workspace each action does what it names, and what its user has begun to write stays',
  { timeout: 400_000 },
  async ({ app }) => {
    await hire(await app.window(), { Mira: 'autonomous' })
    // Hiring reloads the page, so the window is asked for again before it is used.
    const main = await app.window()
    await meetKaelo(main)
    const agentId = String(app.home.query("SELECT id FROM agents WHERE name = 'Mira'")[0]?.id)
    const common = { workspaceId: 'ws-default', agentId, agentName: 'Mira', agentColor: '' }
    for (let n = 1; n <= 100; n++) {
      // Five tasks fail, those of shops 20, 40, 60, 80 and 100. The filter below must leave just
      // these.
      const status = n % 20 === 0 ? 'error' : 'done'
      await app.call('tasks', 'createTask', { ...common, text: `Count the lamps of shop ${n}`, status })
    }
    fillApprovals(app, agentId)
    for (const [id, [view, text]] of Object.entries(BEGUN)) {
      await main.show(view)
      if (id === 'app.note-body') await main.click('app.new-note')
      await main.type(id, text)
    }
    const read = async (id: string, params = {}) => {
      const { result } = (await app.call('capabilities', 'dispatchDescriptor', id, params, context)) as {
        result: { flowRun: { surfaceText: string } }
      }
      return withoutMarks(result.flowRun.surfaceText)
    }
    // Counts the tasks in a text. Without a match it gives undefined and not 0, which still fails
    // the comparisons below.
    const shops = (text: string) => text.match(/of shop \d+/g)?.length

    await main.show('telemetry')
    expect(shops(await read('telemetry.view'))).toBe(100)
    await main.click('app.play-click.error')
    const failed = await read('telemetry.view')
    expect(shops(failed)).toBe(5)
    expect(failed).toContain('Tasks, only those under “Failed”')
    expect(await main.control('app.play-click.error').getAttribute('aria-pressed')).toBe('true')
    // Shop 7 is done, so the filter for failed tasks leaves it out, yet it must be found by its
    // text. That text also begins those of shops 70 to 79, none of which may come along.
    expect(shops(await read('task.read', { task: 'Count the lamps of shop 7' }))).toBe(1)

    for (const [id, params, last] of CARDS) {
      expect((await act(app, id, params)).at(-1)).toBe(last)
      const marked = main.page.locator('[data-tvk-control]').filter({ visible: true })
      // A ring is a shadow without offset or blur that spreads by 2px, as the computed style
      // writes it.
      const ringed = await marked.evaluateAll(controls =>
        controls
          .filter(control => getComputedStyle(control).boxShadow.includes('0px 0px 0px 2px'))
          .map(control => control.getAttribute('data-tvk-control')),
      )
      expect(new Set(ringed)).toContain(last)
      // Without its last digit, the id fits the same control on the other cards:
      // “curriculumGate.reject.proposed-” begins those of Candles and Chairs too. None of them may
      // be ringed.
      expect(ringed.filter(each => each?.startsWith(last.slice(0, -1)) && each !== last)).toEqual([])
    }
    // The reason was given for Tables alone, so the fields of the other two cards must still be
    // empty. Sorting puts the empty ones first, whatever the order of the cards.
    const reasons = main.page.locator('[data-tvk-control^="curriculumGate.rejection-reason-optional."]')
    expect(
      await reasons.evaluateAll(fields => fields.map(field => (field as HTMLInputElement).value).toSorted()),
    ).toEqual(['', '', 'We sell none'])

    // Capabilities that press a single control. The chief uses them if it has no better one.
    const isSingle = ({ id, emit, steps }: CapabilityDescriptor) => !emit && steps.at(-1)?.controlId === id
    const [provider] = await main.page.evaluate(() => window.tavik.providers.list())
    const CHOICES: Readonly<Record<string, unknown>> = {
      'app.dispatch-agent': agentId,
      'app.dispatch-provider': provider?.id,
      'app.dispatch-model': 'llama3.2:latest',
      'teach.agent': agentId,
    }
    const failures: string[] = []
    for (const { id, params } of listDescriptors().filter(isSingle)) {
      // The first parameter decides the value: the first entry of its enum, else the choice listed
      // above, else a plain word. Further parameters get the same value.
      const value = params[0]?.enum?.[0] ?? CHOICES[id] ?? 'Lamps'
      const given = Object.fromEntries(params.map(({ name }) => [name, value]))
      await act(app, id, given).catch(error => failures.push(`${id}: ${error.message}`))
    }
    // A control that would replace or send the user's words refuses that, and says so.
    expect(failures.filter(failure => !/The user has (?:begun to write|written)/.test(failure))).toEqual([])
    // The check above would also pass if nothing had been refused, so at least four refusals are
    // demanded here.
    expect(failures.length).toBeGreaterThan(3)

    await act(app, 'settings.close', {})
    for (const [id, [view, text]] of Object.entries(BEGUN)) {
      await main.show(view)
      // No new note is opened this time: the begun one must still stand in its field when the view
      // is shown.
      expect(await main.read(id), id).toBe(text)
    }
  },
)
