/*
 * Keeps curricula with their modules and source pages in three tables, and leads each through the
 * user's decision. proposeCurriculum writes the rows and the approval together; ratifyCurriculum
 * and rejectCurriculum then accept a curriculum while it is 'proposed', and record trust evidence
 * in the same transaction as the new status. assertExecutable is the gate for studying and lets
 * 'ratified' alone pass. Reading goes through getCurriculum, which puts the three tables together
 * again. Signals about changes are sent after the transaction, so that whoever reads because of
 * them finds the finished state.
 */
import { randomUUID } from 'node:crypto'
import type {
  CostEstimate,
  Curriculum,
  CurriculumGap,
  CurriculumModule,
  CurriculumRow,
  CurriculumSource,
} from '../../../contract/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { DEFAULT_WS_ID, db, table, value } from '../../frame/storage/index.ts'
import { approvalsChanged, indexApproval } from '../../records/approvals/index.ts'
import { insertTrustEvidence } from '../../records/trust/index.ts'
import type { PersistedModule } from './persistModule.ts'
import { educationChanged } from './work.ts'

/**
 * The columns ending in _json hold text: they are stringified on writing, and readers have to
 * parse them. The chosen path, the time of ratification and the reason for a rejection stay unset
 * until the user decides.
 */
const curricula = table<CurriculumRow>('curricula', {
  id: value(),
  agent_id: value(),
  domain: value(),
  status: value(),
  chosen_path: value(),
  thresholds_json: value(),
  cost_estimate_json: value(),
  gaps_json: value(),
  created_at: value(),
  ratified_at: value(),
  rejection_reason: value(),
})

/**
 * Without `sources`, which have a table of their own and are put back by getCurriculum.
 */
const modules = table<Omit<CurriculumModule, 'sources'>>('curriculum_modules', {
  id: value(),
  curriculum_id: value(),
  path_label: value(),
  module_order: value(),
  title: value(),
  objectives_json: value(),
  practice_tier: value(),
  assessment_design: value(),
  threshold: value(),
  created_at: value(),
})

/**
 * The two ids serve to join pages to modules; getCurriculum takes them out of what it returns.
 */
const sources = table<CurriculumSource & { readonly id: string; readonly module_id: string }>(
  'curriculum_sources',
  {
    id: value(),
    module_id: value(),
    url: value(),
    retrieved_at: value(),
    provenance_class: value(),
    local_path: value(),
    hash: value(),
    source_type: value(),
  },
)

/** Of one agent or of all, the newest first. */
export const listCurricula = (agentId?: string): CurriculumRow[] =>
  curricula.where({ agent_id: agentId || undefined }, 'ORDER BY created_at DESC, rowid DESC')

/** What waits for the user's decision. */
export const listProposed = (): CurriculumRow[] =>
  curricula.where({ status: 'proposed' }, 'ORDER BY created_at DESC, rowid DESC')

export function getCurriculum(id: string): Curriculum | null {
  // Null for an unknown id. Callers that can't go on without a curriculum use requireCurriculum,
  // which throws instead.
  const row = curricula.get(id)
  if (!row) return null
  // Modules come path by path and in the order of teaching; rowid decides between equals, so the
  // order is the same at each reading.
  const found = modules.where({ curriculum_id: id }, 'ORDER BY path_label, module_order, rowid')
  // One query fetches the pages of the whole curriculum, and they are shared out among the modules
  // below. A module without pages gets an empty list.
  const pages = sources.all(
    'WHERE module_id IN (SELECT id FROM curriculum_modules WHERE curriculum_id = ?) ORDER BY rowid',
    [id],
  )
  return {
    ...row,
    modules: found.map(module => ({
      ...module,
      sources: pages.filter(page => page.module_id === module.id).map(({ id, module_id, ...page }) => page),
    })),
  }
}

/** A curriculum of which its user wants to see or do something. */
export function requireCurriculum(id: string): Curriculum {
  const curriculum = getCurriculum(id)
  if (curriculum) return curriculum
  throw new ExplainedError('Curriculum not found.')
}

/** A module of the path that the user has chosen. */
export const moduleAt = ({ modules, chosen_path }: Curriculum, order: number): CurriculumModule | undefined =>
  modules.find(({ path_label, module_order }) => path_label === chosen_path && module_order === order)

/**
 * The curriculum's id comes from the caller, while the ids of modules and pages are made on
 * storing.
 */
interface Sourced extends Pick<CurriculumRow, 'id' | 'agent_id' | 'domain'> {
  readonly modules: readonly PersistedModule[]
  readonly gaps: readonly CurriculumGap[]
  readonly estimate: CostEstimate
}

/** Stores all of it or nothing, and asks the user to decide on it: half a curriculum would look like a whole one. */
export function proposeCurriculum({ modules: sourced, gaps, estimate, ...row }: Sourced): Curriculum {
  const created_at = new Date().toISOString()
  // The keys are path and title, such as 'path-a/Basics'. ratifyCurriculum merges the user's
  // amendments by the same keys, so both sides have to build them alike.
  const thresholds = Object.fromEntries(
    sourced.map(({ path_label, title, threshold }) => [`${path_label}/${title}`, threshold]),
  )
  // Counts different labels: five modules under 'path-a' and 'path-b' give “5 modules, 2 paths” in
  // the summary.
  const ways = new Set(sourced.map(({ path_label }) => path_label)).size
  db.transaction(() => {
    // No status is given here, yet listProposed and requireOpen rely on a new row reading
    // 'proposed'.
    curricula.insert({
      ...row,
      thresholds_json: JSON.stringify(thresholds),
      cost_estimate_json: JSON.stringify(estimate),
      gaps_json: JSON.stringify(gaps),
      created_at,
    })
    for (const { sources: pages, ...module } of sourced) {
      // The pages need the id of the stored module, so each module is inserted before its pages.
      const { id: module_id } = modules.insert({
        ...module,
        id: randomUUID(),
        curriculum_id: row.id,
        created_at,
      })
      for (const page of pages) sources.insert({ ...page, id: randomUUID(), module_id })
    }
    // Inside the transaction, so that no proposal is stored without the question that asks the
    // user about it.
    indexApproval(
      'curriculum-ratification',
      'curricula',
      row.id,
      null,
      `Curriculum ratification: ${row.domain} (${sourced.length} modules, ${ways === 1 ? 'one path' : `${ways} paths`})`,
    )
  })
  educationChanged()
  return requireCurriculum(row.id)
}

/**
 * Replaces the whole estimate, and leaves the status and the rest of the row alone.
 */
export function saveEstimate(id: string, estimate: CostEstimate): void {
  curricula.update(id, { cost_estimate_json: JSON.stringify(estimate) })
}

/**
 * Doesn't look at the former status. From here on assertExecutable refuses the curriculum, since
 * it is no longer 'ratified'.
 */
export function setGraduated(id: string, status: 'graduated' | 'graduated-narrowed-scope'): void {
  curricula.update(id, { status })
}

/** The user's word that the agent may learn, and on which of the two paths. */
export function ratifyCurriculum(
  id: string,
  chosenPath: string,
  amendedThresholds: Readonly<Record<string, string>> = {},
): Curriculum {
  const { status, modules, thresholds_json, agent_id } = requireCurriculum(id)
  requireOpen('ratify', status)
  // A path exists if at least one module carries its label. Both checks come before the
  // transaction, so a refused decision changes nothing and the proposal stays open.
  if (!modules.some(({ path_label }) => path_label === chosenPath)) {
    throw new ExplainedError(`Unknown path '${chosenPath}'.`)
  }
  const amendedThresholdKeys = Object.keys(amendedThresholds)
  db.transaction(() => {
    // Amendments are spread last and win. With { 'path-a/Basics': 'All' }, that threshold becomes
    // 'All', and 'path-b/Basics' keeps what was proposed.
    curricula.update(id, {
      status: 'ratified',
      chosen_path: chosenPath,
      thresholds_json: JSON.stringify({ ...JSON.parse(thresholds_json), ...amendedThresholds }),
      ratified_at: new Date().toISOString(),
    })
    insertTrustEvidence({
      workspaceId: DEFAULT_WS_ID,
      actionCategory: 'curriculum-ratify',
      agentId: agent_id,
      decision: 'approved',
      context: { curriculumId: id, chosenPath, amendedThresholdKeys },
    })
  })
  console.log(
    `[Edu] curriculum ${id.slice(0, 8)} RATIFIED — path=${chosenPath}, ${amendedThresholdKeys.length} threshold(s) amended`,
  )
  return decided(id)
}

/** Rejects a proposal. Its modules and pages stay, as evidence of what was proposed. */
export function rejectCurriculum(id: string, reason?: string): Curriculum {
  const { status, agent_id } = requireCurriculum(id)
  requireOpen('reject', status)
  db.transaction(() => {
    // A missing reason is stored as null, here and in the evidence.
    curricula.update(id, { status: 'rejected', rejection_reason: reason || null })
    insertTrustEvidence({
      workspaceId: DEFAULT_WS_ID,
      actionCategory: 'curriculum-reject',
      agentId: agent_id,
      decision: 'rejected',
      context: {
        curriculumId: id,
        reason: reason || null,
        materials: 'retained (audit evidence; purge is an explicit future operation)',
      },
    })
  })
  console.log(
    `[Edu] curriculum ${id.slice(0, 8)} REJECTED — reason=${reason || '(none)'} — stored materials retained`,
  )
  return decided(id)
}

/**
 * A decision is final: once ratified or rejected, a curriculum can be neither again. The first
 * argument serves only the message.
 */
function requireOpen(decision: string, status: CurriculumRow['status']): void {
  if (status !== 'proposed') {
    throw new ExplainedError(`Cannot ${decision} from status '${status}' — only 'proposed'.`)
  }
}

/**
 * The common end of both decisions, to be called after their transaction. It reads the curriculum
 * anew, so the caller gets the new status and not the row that was checked before.
 */
function decided(id: string): Curriculum {
  approvalsChanged()
  educationChanged()
  return requireCurriculum(id)
}

/** Fails for a curriculum to which the user hasn't agreed: nothing of it may be studied. */
export function assertExecutable(curriculumId: string): void {
  // An unknown id throws here too, so no study can begin on a curriculum that doesn't exist.
  const { status } = requireCurriculum(curriculumId)
  if (status !== 'ratified') {
    throw new ExplainedError(
      `RATIFICATION GATE: curriculum ${curriculumId} has status '${status}' — nothing downstream may run before user ratification.`,
    )
  }
}
