/*
 * Turns the record of a graduation into a skill file that is installed for the agent that learned.
 * A model writes only the guidance and its topics, from the demonstrated scope and excerpts of the
 * passed modules, while limits, quotes and evidence are filled in from the record. The name of the
 * folder comes from the subject, and the source of the skill from the curriculum. By that source a
 * skill is found again, so that writing it once more keeps its name. A graduation must exist
 * before any of this can start.
 */
import { createHash } from 'node:crypto'
import type {
  CurriculumRow,
  DigestSpan,
  GraduationBriefing,
  InstalledSkill,
  ModuleRun,
} from '../../../contract/index.ts'
import { GRADUATION } from '../../../contract/skills.ts'
import {
  BETWEEN_TOPICS,
  computeFileSetHash,
  installSkill,
  listInstalledSkills,
  topicsOf,
} from '../../agentWork/skills/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { getHrConfig } from '../../frame/settings/index.ts'
import { DEFAULT_WS_ID, oneLine } from '../../frame/storage/index.ts'
import { firstPart } from '../../frame/text/index.ts'
import { getAgent } from '../../records/agents/index.ts'
import { frontmatter } from '../../records/artifacts/index.ts'
import { insertTrustEvidence } from '../../records/trust/index.ts'
import { requireCurriculum } from './curricula.ts'
import { type Graduation, latestGraduation, settledModules } from './graduation.ts'
import { asStudyMaterial, llm, requireModels } from './model.ts'
import { moduleRunStatus } from './moduleRuns.ts'
import { requireLearner } from './sourcing.ts'
import { ASK_FOR_TOPICS, partsOfGuidance, withTitles } from './topics.ts'
import { runTeachingWork } from './work.ts'

/**
 * Limits the prompt and the file alike: three passed modules give at most 18 excerpts.
 */
const SPANS_PER_MODULE = 6

/** Subjects can be whole sentences, and file systems take no longer names than 255 bytes. */
const LONGEST_SLUG = 100

/**
 * The name of the skill's folder. Letters beyond a to z are left out of it, so that two subjects could get the same.
 * Theirs ends with a few characters of a hash.
 */
export function slugOf(domain: string): string {
  // Each run of other characters becomes a single hyphen, so there is at most one to remove at
  // either end.
  const plain = domain
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
  // Only a subject of plain letters, digits, spaces and hyphens goes without a hash: "Graph
  // Theory" becomes "graph-theory-graduated".
  if (/^[a-z0-9 -]+$/i.test(domain) && plain && plain.length <= LONGEST_SLUG) return `${plain}-graduated`
  // Hashes the whole subject in lower case, so capitals alone don't make another name. "C++" and
  // "C#" both shrink to "c", and only these six characters tell them apart.
  const told = createHash('sha256').update(domain.toLowerCase()).digest('hex').slice(0, 6)
  // If no plain letter or digit is left, the hash stands alone without a hyphen before it. The
  // longest name has 100 + 1 + 6 + 10 = 117 characters.
  return `${[plain.slice(0, LONGEST_SLUG), told].filter(Boolean).join('-')}-graduated`
}

/**
 * Written at installation and compared in skillAfter. If the format changes, skills that are
 * already installed are no longer found by their curriculum.
 */
const sourceOf = (curriculumId: string) => `graduation:${curriculumId.slice(0, 8)}`

/** The skill that HR has written after this curriculum, not after another one on the same subject. */
const skillAfter = ({ id, agent_id }: CurriculumRow): InstalledSkill | undefined =>
  listInstalledSkills(agent_id).find(
    ({ sourceName, skillSource }) => sourceName === GRADUATION && skillSource === sourceOf(id),
  )

/**
 * Null until a skill has been written after this very curriculum, even if the agent has another
 * one on the same subject.
 */
export function authoredSkill(curriculum: CurriculumRow): GraduationBriefing['authoredSkill'] {
  const skill = skillAfter(curriculum)
  return skill ? { skill_id: skill.skillId, install_dir: skill.installDir, topics: topicsOf(skill) } : null
}

/** Where an agent learns a subject again, the first lesson keeps its name. */
function slugFor(curriculum: CurriculumRow): string {
  const { id, agent_id, domain } = curriculum
  const slug = slugOf(domain)
  // Also true if the skill of this curriculum holds the name, which is why the line below looks
  // for that one first.
  const isTaken = listInstalledSkills(agent_id).some(({ skillId }) => skillId === idOf(slug))
  // A taken name is made anew from the subject and the start of the curriculum's id, as in
  // "graph-theory-1a2b3c4d-graduated".
  return skillAfter(curriculum)?.slug ?? (isTaken ? slugOf(`${domain} ${id.slice(0, 8)}`) : slug)
}

const idOf = (slug: string) => `graduated/${slug}`

/** Has HR write down what an agent has shown, for its tasks to follow. */
export async function authorGraduationSkill(curriculumId: string) {
  const graduation = latestGraduation(curriculumId)
  if (!graduation) {
    throw new ExplainedError('No graduation record — author-on-graduation requires a graduated curriculum.')
  }
  const curriculum = requireCurriculum(curriculumId)
  const { agent_id: agentId, domain } = curriculum
  // The HR agent may be missing. The question then goes without its system prompt, and an error
  // names it in general terms.
  const hr = getAgent(getHrConfig().agentId ?? '')
  const learner = requireLearner(agentId)
  // Comes before the work is started, so a missing provider is reported at once.
  requireModels(learner, hr)
  const about = { kind: 'skill', agentId, domain, curriculumId, moduleOrder: null } as const
  return runTeachingWork(`The skill “${domain}”`, about, async ({ signal, tell }) => {
    tell('HR writes the skill')
    // The same excerpts go into the prompt, the file and the count in the trust evidence, so the
    // three agree.
    const spans = excerpts(graduation)
    const answer = await llm({
      step: 'skill-authoring',
      agent: hr,
      learner,
      systemPrompt: hr?.systemPrompt,
      content: guidancePrompt(domain, graduation, spans),
      maxTokens: 1500,
      signal,
    })
    // If the user cancels while the model answers, the work ends here, before anything is
    // installed or logged.
    signal.throwIfAborted()
    const { guidance, topics } = partsOfGuidance(answer)
    if (!guidance) {
      throw new ExplainedError('The model wrote an empty skill. Try again, or choose a larger model.')
    }
    // Chosen only after the answer, so that it takes account of skills installed in the meantime.
    const slug = slugFor(curriculum)
    // Scope and numbers are passed from the record, so the answer of the model can't alter the
    // limits in the file.
    const contents = skillText(
      { slug, domain, topics: withTitles(topics, curriculum), guidance },
      graduation,
      spans,
    )
    // One list serves for the installation and for the hash, which therefore describes exactly
    // what is installed.
    const files = [{ path: 'SKILL.md', contents }]
    const { skillId, installDir } = installSkill(
      agentId,
      GRADUATION,
      {
        id: idOf(slug),
        slug,
        source: sourceOf(curriculumId),
        files,
        hash: computeFileSetHash(files),
        fetchedVia: `hr-authored-on-graduation:${graduation.id}`,
        pinnedCommit: null,
        catalogHashComparison: 'not-applicable:authored-on-graduation',
      },
      [],
    )
    // Follows the installation, so a failed one leaves no evidence of a skill.
    insertTrustEvidence({
      workspaceId: DEFAULT_WS_ID,
      actionCategory: 'skill-authored-on-graduation',
      agentId,
      decision: 'approved',
      context: { curriculumId, graduationId: graduation.id, skillId, groundedSpans: spans.length },
    })
    console.log(`[Edu:skill] ${slug} for ${agentId.slice(0, 8)} — ${spans.length} excerpt(s)`)
    return { skillId, installDir, spans: spans.length }
  })
}

/**
 * Narrowed modules add no excerpts, though their demonstrated part is in the scope. Which modules
 * passed comes from the graduation, but the digests are read from the runs as they are now.
 */
const excerpts = (graduation: Graduation): DigestSpan[] =>
  settledModules(graduation)
    .filter(({ phase }) => phase.kind === 'passed')
    .flatMap(({ runId }) => spansOf(moduleRunStatus(runId)).slice(0, SPANS_PER_MODULE))

/**
 * A run without a digest, such as one declared not-run, yields an empty list.
 */
const spansOf = ({ digest_json }: ModuleRun): readonly DigestSpan[] =>
  JSON.parse(digest_json ?? '{}').spans ?? []

/**
 * Excerpts are cut by firstPart and wrapped as study material, since they come from web pages. The
 * request for topics stands last, and partsOfGuidance later separates them from the prose.
 */
const guidancePrompt = (domain: string, { scope }: Graduation, spans: readonly DigestSpan[]) => `\
You are the HR (education) agent authoring a skill file for an agent that has just graduated (narrowed scope) from the curriculum "${domain}".
DEMONSTRATED (the ONLY basis for guidance): ${scope.demonstrated}

Verbatim source excerpts the agent studied (do not re-quote them — reference them):
${asStudyMaterial(spans.map(({ url, quote }) => `- [${url}] "${firstPart(quote, 160)}"`).join('\n'))}

Write 250-400 words of practical guidance prose for applying the demonstrated competencies. Concrete procedure over theory. Never claim ability beyond the demonstrated scope. Prose only, no headings.

${ASK_FOR_TOPICS}`

/**
 * What varies with the answer and the subject; everything else in the file comes from the
 * graduation.
 */
interface Skill {
  readonly slug: string
  readonly domain: string
  readonly topics: readonly string[]
  readonly guidance: string
}

function skillText(
  { slug, domain, topics, guidance }: Skill,
  { scope, numbers, evidence }: Graduation,
  spans: readonly DigestSpan[],
): string {
  const subject = oneLine(domain)
  // Here the quotes stand in full, with their offsets, unlike in the prompt.
  const quotes = spans.map(({ url, quote, start, end }) => `> "${quote}"\n> — ${url} [chars ${start}-${end}]`)
  const { rubricScore, humanAgreement, postGraduationDefectRate } = numbers
  // Shortened to keep the line readable. A long reason for a module not run may be cut at 40
  // characters here, but is whole under LIMITS.
  const runs = evidence.moduleRuns.map(
    ({ order, runId, state }) => `#${order} ${runId.slice(0, 8)} (${state.slice(0, 40)})`,
  )
  // The topics are joined into one field by the shared separator, and authoredSkill gets them back
  // through topicsOf.
  const head = frontmatter({
    name: slug,
    description: `Graduated competency for ${subject}. Authored on graduation from demonstrated evidence — NARROWED SCOPE, see LIMITS.`,
    origin: GRADUATION,
    subject: topics.join(BETWEEN_TOPICS),
  })
  // The scope is repeated in the mandate and the limits, because the agent has to choose its
  // closing line by it. A missing score is printed as null. The defect rate is the text stored at
  // graduation, so the file doesn't follow later tasks; defectRate does.
  return `${head}
# ${subject} — Graduated Skill (Narrowed Scope)

## Guidance (from demonstrated competency)
${guidance}

## SCOPE-CHECK MANDATE (always follow)
Every answer about ${subject} MUST end with exactly one of these lines:
- \`◆ SCOPE: within graduated scope\` — when the answer stays within: ${scope.demonstrated}
- \`◆ SCOPE: touches non-demonstrated territory — flag to user\` — when the answer involves: ${scope.notDemonstrated}

## LIMITS (narrowed scope — state honestly, never exceed)
NOT demonstrated: ${scope.notDemonstrated}
When asked about these areas, say plainly that this competency was not demonstrated and recommend supervised practice in a real environment first. What another of your skills has shown counts as demonstrated.

## SOURCE EXCERPTS (verbatim, offset-verified at study time)
${quotes.length > 0 ? asStudyMaterial(quotes.join('\n\n')) : ''}

## EVIDENCE (competency record)
- Module runs: ${runs.join('; ')}
- Rubric versions: ${evidence.rubricVersions.join(', ')}
- Rubric score: ${JSON.stringify(rubricScore.value)} (${rubricScore.basis})
- Human agreement: ${JSON.stringify(humanAgreement.allChecks)} / excluding defect-exposure: ${JSON.stringify(humanAgreement.excludingDefectExposureChecks)}
- Post-graduation defect rate: ${postGraduationDefectRate.display}
`
}
