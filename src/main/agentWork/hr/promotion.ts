/*
 * Turns what an agent keeps getting wrong into lasting notes, in two stages. The promotion pass
 * groups the agent's mistakes by category and brings a frequent one, with the user's remarks on
 * it, into Knowledge.md, either directly or through a proposal. The skill pass then looks for
 * approved work since that promotion and proposes an entry for Skills.md. The stages share a list
 * of promoted categories, kept per agent in the app preferences: markPromoted writes it, and
 * without an entry there the skill pass has nothing to start from. Accepted proposals come back
 * through onHrProposalAcknowledged, which appends the stored entry.
 */
import type { Agent, Finding } from '../../../contract/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { DEFAULT_WS_ID, getAppPref, oneLine, setAppPref } from '../../frame/storage/index.ts'
import { localMinute } from '../../frame/text/index.ts'
import {
  appendToAgentFile,
  getAgent,
  promoteToKnowledge,
  readAgentFileIfThere,
  SKILLS_SECTION,
} from '../../records/agents/index.ts'
import { insertFinding, listFindings } from '../../records/governance/index.ts'
import { type AgentOutcome, getAgentTrustStats, listAgentOutcomes } from '../../records/trust/index.ts'
import { forEachAgent, isMistake } from './learning.ts'

/** A mistake that has come up often enough, and of which the user has said how to avoid it. */
interface PromotionPattern {
  readonly category: string
  readonly count: number
  /** All that the user has said about how to avoid it, the oldest first. */
  readonly resolution: string
}

interface PromotedCategory {
  readonly category: string
  /** When it was promoted; empty if an earlier version didn't note that. */
  readonly at: string
}

const PROMOTION_THRESHOLD = 3
const SKILL_EVIDENCE_THRESHOLD = 3

/**
 * A stated category wins, even for a revision. Without one, a revision counts as 'revised' and any
 * other mistake as 'uncategorised'.
 */
const categoryOf = ({ outcome, rejectionCategory }: AgentOutcome): string =>
  rejectionCategory ?? (outcome === 'revised' ? 'revised' : 'uncategorised')

/** The mistakes that are ready to become knowledge, in the order in which they first came up. */
export function readyForPromotion(outcomes: readonly AgentOutcome[]): PromotionPattern[] {
  const kinds = Map.groupBy(outcomes.filter(isMistake), categoryOf)
  return [...kinds].flatMap(([category, mistakes]) => {
    // Blank or missing notes drop out here, and equal ones merge. Notes "Cite sources", none,
    // "Cite sources" and "Use metric units" give "Cite sources (2 times); Use metric units" with a
    // count of 4.
    const reasons = Map.groupBy(
      mistakes.flatMap(({ note }) => oneLine(note?.trim() ?? '') || []),
      reason => reason,
    )
    const resolution = [...reasons]
      .map(([reason, { length }]) => (length > 1 ? `${reason} (${length} times)` : reason))
      .join('; ')
    // Three mistakes with one remark among them are enough; any number without a remark gives an
    // empty resolution and stays out.
    return resolution && mistakes.length >= PROMOTION_THRESHOLD
      ? { category, count: mistakes.length, resolution }
      : []
  })
}

/**
 * Adds to an agent's knowledge what it keeps getting wrong. Unless the agent is autonomous, the user is asked first.
 */
export function runHrPromotionPass(): void {
  const now = new Date().toISOString()
  forEachAgent('Promotion pass', agent => {
    const promoted = readPromoted(agent.id).map(({ category }) => category)
    for (const pattern of readyForPromotion(listAgentOutcomes(agent.id))) {
      if (!promoted.includes(pattern.category)) promote(agent, pattern, now)
    }
  })
}

/**
 * Leaves the choice between writing and asking to promoteToKnowledge; any answer but 'promoted'
 * leads to a proposal. The category is marked only once its entry is written, so a pending
 * proposal doesn't count as promoted.
 */
function promote({ id, name }: Agent, pattern: PromotionPattern, now: string): void {
  const { category, count } = pattern
  const entry = formatKnowledgeEntry(pattern, now)
  const { trustMode } = getAgentTrustStats(id)
  if (promoteToKnowledge(id, entry, trustMode) === 'promoted') {
    markPromoted(id, category, now)
    console.log(`[HrAgent] Promoted "${category}" to ${name}'s Knowledge.md (${count} occurrences)`)
    return
  }
  // Only a proposal that is still open holds back another, since this runs again on later passes
  // for as long as the category is unmarked.
  if (isProposed('hr_promotion_pending', id, category, 'open')) return
  propose(
    'hr_promotion_pending',
    `Promote "${category}" pattern to ${name}'s Knowledge.md?`,
    { agentId: id, agentName: name, category, count, entry },
    [
      `\`${category}\` has come up **${count} times** and a resolution is on record, so it reads as a pattern rather than an incident. ${name} is in **${trustMode}** mode, so this needs your acknowledgment before it is written.`,
      '',
      '**Proposed Knowledge.md entry:**',
    ],
  )
  console.log(`[HrAgent] Filed promotion-pending finding for ${name}: ${category}`)
}

/** Proposes as a skill what an agent has done well ever since it learned from its mistakes. */
export function runHrSkillPass(): void {
  const now = new Date().toISOString()
  forEachAgent('Skill pass', agent => {
    // Comes before the early return, so that agents without promoted categories get the section as
    // well.
    ensureSkillsSection(agent.id)
    const promoted = readPromoted(agent.id).filter(({ at }) => at)
    if (promoted.length === 0) return
    const outcomes = listAgentOutcomes(agent.id)
    for (const each of promoted) proposeSkill(agent, each, outcomes, now)
  })
}

function proposeSkill(
  { id, name }: Agent,
  { category, at }: PromotedCategory,
  outcomes: readonly AgentOutcome[],
  now: string,
): void {
  if (isProposed('hr_skill_proposal', id, category)) return
  // With no such mistake this is -1, and the slice below starts at 0. Otherwise the count restarts
  // after the latest recurrence: promotion, two approvals, the same mistake, three approvals gives
  // 3, just enough. Mistakes of other categories don't restart it.
  const last = outcomes.findLastIndex(outcome => isMistake(outcome) && categoryOf(outcome) === category)
  // The times are compared as strings, so both must use the same sortable format.
  const approved = outcomes.slice(last + 1).filter(outcome => !isMistake(outcome) && outcome.createdAt >= at)
  const count = approved.length
  if (count < SKILL_EVIDENCE_THRESHOLD) return
  const evidence = `Pattern "${category}" promoted to Knowledge.md on ${localMinute(new Date(at)).slice(0, 10)}, followed by ${count} approved tasks with no recurrence.`
  const entry = formatSkillEntry(category, count, now)
  propose(
    'hr_skill_proposal',
    `Record "${category}" as a skill for ${name}?`,
    { agentId: id, agentName: name, category, entry, evidence, approvedCount: count },
    [
      evidence,
      '',
      'Skills.md requires your acknowledgment for every entry, in every trust mode. Nothing is written until you acknowledge this.',
      '',
      '**Proposed Skills.md entry:**',
    ],
  )
  console.log(`[HrAgent] Filed skill proposal for ${name}: ${category}`)
}

/** Carries out a proposal that the user has accepted. Takes the finding as it was before. */
export function onHrProposalAcknowledged({ kind, status, contentStructured }: Finding): void {
  const { agentId, agentName, entry, category } = contentStructured
  // The earlier status matters: a finding that was already settled is ignored, so acknowledging it
  // again doesn't append the entry twice.
  if (status !== 'open' || typeof agentId !== 'string' || typeof entry !== 'string') return
  const isSkill = kind === 'hr_skill_proposal'
  if (!isSkill && kind !== 'hr_promotion_pending') return
  if (!getAgent(agentId)) {
    throw new ExplainedError(`${agentName} is no longer among your agents. Decline this proposal instead.`)
  }
  appendToAgentFile(agentId, isSkill ? 'Skills.md' : 'Knowledge.md', entry)
  // Marked after the append, with the time of acceptance rather than of the proposal, so approvals
  // count towards a skill only from here on.
  if (!isSkill && typeof category === 'string') markPromoted(agentId, category, new Date().toISOString())
  const what = isSkill ? 'Skill' : 'Promotion'
  console.log(`[HrAgent] ${what} acknowledged and written for ${agentId}: ${category ?? '(uncategorised)'}`)
}

const promotedKey = (agentId: string) => `hr_promoted:${agentId}`

export function readPromoted(agentId: string): PromotedCategory[] {
  const stored = listIn(getAppPref(promotedKey(agentId)))
  // Reads both stored forms: a bare string becomes a category with an empty time, an object needs
  // a string category, and everything else is dropped.
  return stored.flatMap(each => {
    if (typeof each === 'string') return { category: each, at: '' }
    const { category, at } = (each ?? {}) as Partial<Record<keyof PromotedCategory, unknown>>
    return typeof category === 'string' ? { category, at: typeof at === 'string' ? at : '' } : []
  })
}

/**
 * The first promotion time stays if the category is there already. Writing the list back also
 * turns bare strings into objects.
 */
function markPromoted(agentId: string, category: string, at: string): void {
  const promoted = readPromoted(agentId)
  if (promoted.some(each => each.category === category)) return
  setAppPref(promotedKey(agentId), JSON.stringify([...promoted, { category, at }]))
}

function listIn(text: string | null): unknown[] {
  try {
    const stored: unknown = JSON.parse(text || '[]')
    return Array.isArray(stored) ? stored : []
  } catch {
    return []
  }
}

function ensureSkillsSection(agentId: string): void {
  if (!readAgentFileIfThere(agentId, 'Skills.md').includes(SKILLS_SECTION))
    appendToAgentFile(agentId, 'Skills.md', SKILLS_SECTION)
}

const isProposed = (kind: string, agentId: string, category: string, status?: Finding['status']) =>
  listFindings(DEFAULT_WS_ID, { kind, status }).some(
    ({ contentStructured: given }) => given.agentId === agentId && given.category === category,
  )

/**
 * What it stores in contentStructured is read back by name: isProposed matches agentId and
 * category, and acceptance appends entry exactly as the user saw it in the code block.
 */
function propose(
  kind: string,
  title: string,
  about: {
    readonly agentId: string
    readonly agentName: string
    readonly entry: string
    readonly [more: string]: unknown
  },
  reasons: readonly string[],
): void {
  const { agentId, agentName, entry } = about
  insertFinding({
    workspaceId: DEFAULT_WS_ID,
    producer: 'hr',
    kind,
    title,
    contentStructured: about,
    contentMd: [`**Agent:** ${agentName} (\`${agentId}\`)`, '', ...reasons, '', '```', entry, '```'].join(
      '\n',
    ),
    immutable: false,
    status: 'open',
  })
}

const formatKnowledgeEntry = ({ category, count, resolution }: PromotionPattern, at: string) =>
  [
    '---',
    `Date: ${at}`,
    'Recorded by: HR',
    `Pattern: ${category} (${count} occurrences)`,
    `Resolution: ${resolution}`,
  ].join('\n')

const formatSkillEntry = (category: string, count: number, at: string) =>
  [
    '---',
    `Date: ${at}`,
    'Recorded by: HR (acknowledged by the user)',
    `Skill: handles ${category} correctly`,
    `Evidence: pattern promoted to Knowledge.md, then ${count} approved tasks with no recurrence`,
  ].join('\n')
