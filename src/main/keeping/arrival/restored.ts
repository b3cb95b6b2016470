import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { ExplainedError, isFileHeld, messageOf } from '../../frame/errors/index.ts'
import { ARRIVAL, COPIED, DATABASE_FILE, LEFT } from '../../frame/fileWork/index.ts'
import { patiently, withPatience } from '../../frame/storage/patiently.ts'
import { replaceFile } from '../../frame/storage/replaceFile.ts'
import { MOVED } from './moved.ts'

type Step = 'empty' | 'fill' | 'open' | 'clear' | 'return' | 'database' | 'mended'

interface Plan {
  readonly step: Step
  /** The name of the folder below `.arrival` in which both workspaces lie. */
  readonly name: string
  /** Why the former workspace comes back. */
  readonly reason?: string
}

/** The step with which the way back to the former workspace begins, for each step that can have been reached. */
const BACK = {
  empty: 'return',
  fill: 'clear',
  open: 'clear',
  clear: 'clear',
  return: 'return',
  database: 'return',
  mended: 'return',
} as const

/** The steps at which the restored workspace is in its place. */
const HERE: readonly Step[] = ['open', 'mended']

const LOGS = 'workspace/logs'

/** Where a backup is unpacked that is to take the place of this workspace. */
export const restoredFolder = (root: string, name: string): string => join(root, ARRIVAL, name, 'new')

/** From now on, the next start opens the unpacked backup. */
export function planRestore(root: string, name: string): void {
  writePlan(root, { step: 'empty', name })
}

/** The next start opens the workspace with the database that lies there. */
export function planDatabase(root: string, name: string): void {
  writePlan(root, { step: 'database', name })
}

/**
 * Puts a restored workspace in its place, before anything of the workspace loads. Answers why the former one has come
 * back, if it has. Fails while another program has a file open that has to be moved, and goes on from there when it is
 * called again.
 */
export function placeRestored(root: string): string | undefined {
  for (let plan = readPlan(root); plan && !HERE.includes(plan.step); plan = readPlan(root)) {
    if (plan.step === 'return') {
      returnFormer(root, plan)
      return plan.reason
    }
    writePlan(root, next(root, plan))
  }
}

function next(root: string, plan: Plan): Plan {
  const { old, fresh } = foldersOf(root, plan)
  try {
    switch (plan.step) {
      case 'empty':
        moveAll(root, old)
        return { ...plan, step: 'fill' }
      case 'fill':
        moveLogs(old, fresh)
        moveAll(fresh, root)
        return { ...plan, step: 'open' }
      case 'database':
        replaceDatabase(root, plan, fresh)
        return { ...plan, step: 'mended' }
      default:
        // If an earlier try was interrupted, the logs can lie in either of these folders.
        for (const place of [fresh, root]) moveLogs(place, old)
        moveAll(root, fresh)
        return { ...plan, step: 'return' }
    }
  } catch (error) {
    if (isFileHeld(error)) throw error
    if (plan.step === 'clear') throw stranded(root, error)
    return { ...plan, step: BACK[plan.step], reason: messageOf(error) }
  }
}

/**
 * Puts another database in the place of a damaged one. That is kept with all its files, since somebody may still get
 * something out of it. It is moved and not copied: a full disk may be what has damaged it.
 */
function replaceDatabase(root: string, plan: Plan, fresh: string): void {
  const next = join(fresh, DATABASE_FILE)
  if (!existsSync(next)) return
  const { file, kept } = databasesOf(root, plan)
  moveDatabase(file, kept)
  patiently(() => renameSync(next, file))
}

const databasesOf = (root: string, { name }: Plan) => {
  const file = join(root, DATABASE_FILE)
  return { file, kept: `${file}.${name}` }
}

/** The other two files hold a database's newest changes, and would be mixed into the one that takes its place. */
function moveDatabase(from: string, to: string): void {
  for (const end of ['', '-wal', '-shm']) {
    if (existsSync(from + end)) patiently(() => renameSync(from + end, to + end))
  }
}

function returnFormer(root: string, plan: Plan): void {
  try {
    const { old } = foldersOf(root, plan)
    if (existsSync(old)) moveAll(old, root)
    const { file, kept } = databasesOf(root, plan)
    if (!existsSync(file)) moveDatabase(kept, file)
    patiently(() => rmSync(planFile(root)))
  } catch (error) {
    if (isFileHeld(error)) throw error
    throw stranded(root, error)
  }
}

/** Whether the backup is still on its way into its place, so that the user can stay with the former workspace. */
export const isRestoring = (root: string): boolean =>
  ['empty', 'fill', 'database'].includes(readPlan(root)?.step ?? '')

/** Gives the restore up: the former workspace comes back. */
export function abandonRestore(root: string): void {
  const plan = readPlan(root)
  if (plan) writePlan(root, { ...plan, step: BACK[plan.step] })
}

/** The start has failed with a restored workspace: the next one brings the former one back. Answers whether it will. */
export function giveRestoredBack(root: string, reason: string): boolean {
  const plan = readPlan(root)
  if (plan?.step !== 'open') return false
  writePlan(root, { ...plan, step: BACK.open, reason })
  return true
}

/** Whether this is the first start with a restored workspace or database. */
export const isNewlyRestored = (root: string): boolean => HERE.includes(readPlan(root)?.step ?? 'empty')

const ADOPTED = 'adopted'

/** Notes in a folder that a workspace was found there, which its next start has to know. */
export function noteAdopted(root: string): void {
  mkdirSync(join(root, ARRIVAL), { recursive: true, mode: 0o700 })
  replaceFile(join(root, ARRIVAL, ADOPTED), '')
}

/** Whether this is the first start with a workspace that was found in a folder. */
export const isNewlyAdopted = (root: string): boolean => existsSync(join(root, ARRIVAL, ADOPTED))

/** The start has succeeded: removes the workspace that was replaced, and what a crash has left. */
export function tidyArrival(root: string): void {
  patiently(() => rmSync(planFile(root), { force: true }))
  const folder = join(root, ARRIVAL)
  const left = existsSync(folder) ? readdirSync(folder) : []
  for (const name of left.filter(name => ![MOVED, LEFT, COPIED].includes(name))) {
    const path = join(folder, name)
    withPatience(() => rm(path, { recursive: true, force: true, maxRetries: 3 })).catch(error =>
      console.warn(`[Workspace] ${path} could not be removed:`, error),
    )
  }
}

const planFile = (root: string) => join(root, ARRIVAL, 'restore.json')

function readPlan(root: string): Plan | null {
  const file = planFile(root)
  return existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : null
}

const writePlan = (root: string, plan: Plan) => replaceFile(planFile(root), JSON.stringify(plan))

const foldersOf = (root: string, { name }: Plan) => ({
  old: join(root, ARRIVAL, name, 'old'),
  fresh: restoredFolder(root, name),
})

/** Moves everything in a folder. If that was interrupted, it can be called again, and moves the rest. */
function moveAll(from: string, to: string): void {
  mkdirSync(to, { recursive: true, mode: 0o700 })
  for (const name of readdirSync(from)) {
    if (name !== ARRIVAL) patiently(() => renameSync(join(from, name), join(to, name)))
  }
}

/** Takes the logs along. No backup holds them, and they tell what has happened. */
function moveLogs(from: string, to: string): void {
  const [logs, place] = [join(from, LOGS), join(to, LOGS)]
  if (!existsSync(logs)) return
  patiently(() => rmSync(place, { recursive: true, force: true }))
  patiently(() => renameSync(logs, place))
}

const stranded = (root: string, error: unknown) =>
  new ExplainedError(
    `DuvevOV could not put your workspace back in its place (${messageOf(error)}). All of it is in ` +
      `${join(root, ARRIVAL)}. Close other programs that use this folder, then start DuvevOV again.`,
  )
