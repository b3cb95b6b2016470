import { setTimeout as sleep } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import { expect } from 'vitest'
import { withoutMarks } from '../../src/contract/workOf.ts'
import type { DispatchOutcome } from '../../src/main/chief/capabilities/index.ts'
import type { App, Options } from '../app.ts'
import { context } from '../chief.ts'
import { storyWith } from '../story.ts'
import { startVendors } from '../vendors/index.ts'
import type { AppWindow } from '../window.ts'
import { ACTIONS } from './actions.ts'
import { beginToWrite, lostInSight, lostTexts } from './begun.ts'
import { changesFrom, recordsOf } from './changes.ts'
import { fillWorkspace } from './workspace.ts'

/** What has to be true after an action. */
export interface Then {
  /** Everything that has changed in the workspace; without it, nothing has. */
  readonly changes?: readonly string[]
  /** How the id of the control begins that is left to the user. */
  readonly left?: string
  /** Set if the user then presses that control, and these: "…" stands for its id. */
  readonly press?: readonly string[]
  /** Texts that the chief gets to read. */
  readonly reads?: readonly string[]
  /** A control that is in sight. */
  readonly shows?: string
  /** A control that is in sight no longer. */
  readonly hides?: string
  /** What others see of it, in part. */
  readonly outside?: string
  /** Why it is refused, in part. */
  readonly refused?: string
}

export type Row = readonly [id: string, params?: object, then?: Then]

interface Surroundings {
  readonly options?: Options
  prepare?(main: AppWindow): Promise<unknown>
  /** What others have seen until now. */
  outside?(): readonly string[]
}

const never = new Promise<void>(() => {})

/**
 * A story in which the chief carries out a part of the table. The model decides at once, and never ends any other work,
 * so that nothing changes later.
 */
export async function perform(
  group: keyof typeof ACTIONS,
  { options, prepare, outside }: Surroundings = {},
): Promise<void> {
  const { addresses, ollama } = await startVendors()
  ollama.always(({ body }) =>
    JSON.stringify(body.messages.at(-1)).includes('Is it red?') ? 'Yes' : { until: never },
  )
  const story = storyWith(() => ({
    fromSources: true,
    ...options,
    addresses: { ...addresses, ...options?.addresses },
  }))
  story(
    `in a full workspace each action does what was asked, and leaves what its user has begun to write: ${group}`,
    { timeout: 600_000 },
    async ({ app }) => {
      const main = await fillWorkspace(app)
      await prepare?.(main)
      await beginToWrite(main)
      const chiefAgentId = await main.page.evaluate(
        async () => (await window.tavik.chief.getConfig()).agentId,
      )
      const seen = outside ?? (() => app.person.notices.map(notice => JSON.stringify(notice)))
      const wrong: string[] = []
      for (const [id, params = {}, then = {}] of ACTIONS[group] as readonly Row[]) {
        const before = seen()
        const act = () => carryOut(app, main, id, params, then, chiefAgentId ?? '')
        const faults = [await act().then(() => '', String), ...(await lostInSight(main))]
        const done = seen().filter(each => !before.includes(each))
        if (then.outside && !done.some(each => each.includes(`${then.outside}`))) faults.push(`seen: ${done}`)
        for (const fault of faults.filter(Boolean)) wrong.push(`${id} ${JSON.stringify(params)}: ${fault}`)
      }
      expect([...wrong, ...(await lostTexts(main))]).toEqual([])
    },
  )
}

type Done = Partial<Extract<DispatchOutcome, { status: 'done' }>> & {
  readonly result?: { flowRun?: { steps: { controlId: string }[]; surfaceText?: string } }
}

/** Carries one action out as a turn of the chief does, with its user's consent, and compares what has come of it. */
async function carryOut(
  app: App,
  main: AppWindow,
  id: string,
  params: object,
  then: Then,
  chiefAgentId: string,
): Promise<void> {
  const before = await recordsIn(app, main)
  const call = (name: string, ...args: unknown[]) =>
    app.call('capabilities', name, ...args) as Promise<DispatchOutcome>
  const asked = await call('dispatchDescriptor', id, params, { ...context, chiefAgentId })
  const outcome = asked.status === 'proposal' ? await call('executeApprovedDescriptor', asked.token) : asked
  const { status, message, evidence, ending, result } = outcome as Done
  const told = withoutMarks(`${status}: ${message} ${evidence ?? ''}`)
  if (then.refused) expect(told).toContain(then.refused)
  else expect(status, told).toBe('done')

  const text = withoutMarks(result?.flowRun?.surfaceText ?? JSON.stringify(result ?? ''))
  for (const each of then.reads ?? []) expect(text).toContain(each)
  const last = result?.flowRun?.steps.at(-1)?.controlId ?? ''
  if (ending === 'handoff') expect(last.startsWith(then.left ?? '-'), `left: ${last}`).toBe(true)
  if (then.left) await beUser(main, last, then.press)
  if (then.shows) await main.control(then.shows).waitFor({ timeout: 5000 })
  if (then.hides) await main.control(then.hides).waitFor({ state: 'hidden', timeout: 5000 })

  const wanted = [...(then.changes ?? [])].toSorted()
  let changes: string[] = []
  for (const end = Date.now() + 3000; Date.now() < end; await sleep(50)) {
    changes = changesFrom(before, await recordsIn(app, main))
    if (isDeepStrictEqual(changes, wanted)) return
  }
  throw new Error(`changed: ${JSON.stringify(changes)}`)
}

/** What is stored, and what is being taught, which only the page knows. */
async function recordsIn(app: App, { page }: AppWindow) {
  const lessons = await page.evaluate(() => window.tavik.education.listWork())
  const taught = lessons.map(({ kind, curriculumId, domain, error }) => [
    `lesson ${kind} ${curriculumId ? `of ${curriculumId}` : `on ${domain}`}`,
    { error },
  ]) satisfies [string, object][]
  return new Map([...recordsOf(app.home), ...taught])
}

/** Looks whether a control alone is marked and can be pressed, and presses it if the story says so. */
async function beUser(main: AppWindow, id: string, press?: readonly string[]): Promise<void> {
  const control = main.control(id)
  const shown = main.page.locator('[data-tvk-control]').filter({ visible: true })
  const marked = await shown.evaluateAll(controls =>
    controls
      .filter(each => getComputedStyle(each).boxShadow.includes('0px 0px 0px 2px'))
      .map(each => each.getAttribute('data-tvk-control')),
  )
  expect(marked).toEqual([id])
  // What has come below a pointer at rest can't be pressed at once.
  await main.page.mouse.move(0, 0)
  await control.click({ timeout: 5000, trial: !press, force: await control.isDisabled() })
  for (const each of press ?? []) await main.control(each.replace('…', id)).click({ timeout: 5000 })
  // The mark ends with the next one only if the user has done something since.
  if (!press) await main.page.mouse.click(1, 1)
}
