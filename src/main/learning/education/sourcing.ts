import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import type { Agent, Curriculum, CurriculumGap } from '../../../contract/index.ts'
import { ExplainedError, messageOf } from '../../frame/errors/index.ts'
import { getHrConfig } from '../../frame/settings/index.ts'
import { isPlainName, withPatience } from '../../frame/storage/index.ts'
import { clip, firstPart } from '../../frame/text/index.ts'
import { type Given, isObject, objectIn } from '../../models/asking/index.ts'
import { getAgent } from '../../records/agents/index.ts'
import { asAddress } from '../../services/browser/index.ts'
import { proposeCurriculum } from './curricula.ts'
import { estimateFor } from './estimate.ts'
import { llm, requireModels } from './model.ts'
import {
  curriculumDir,
  type FetchedSource,
  type NewModule,
  type PersistedModule,
  persistModule,
} from './persistModule.ts'
import { classifyProvenance, classifySourceType, fetchSource } from './sources.ts'
import { type Progress, runTeachingWork } from './work.ts'

const PATHS = ['path-a', 'path-b'] as const
const MOST_SOURCES = 4
/** How much of the name of a subject or module is shown within a sentence. */
const LONGEST_NAME = 100

/** The planner has no plan; the message says why, for the user. */
export class CurriculumSourcingError extends ExplainedError {
  override readonly name = 'CurriculumSourcingError'
}

/**
 * Finds public material for a subject, or takes the pages that the user names, and proposes two ways to learn it. Until all
 * of it is there, nothing is stored.
 */
export async function generateCurriculum(
  agentId: string,
  subject: string,
  pages: readonly string[] = [],
): Promise<Curriculum> {
  const learner = requireLearner(agentId)
  const domain = subject.trim()
  const named = [...pages.map(asAddress), ...pagesIn(domain)]
  if (!domain) throw new ExplainedError(`Say what ${learner.name} is to learn.`)
  // Before there is an HR agent, anybody's model will do.
  const hr = getAgent(getHrConfig().agentId ?? '')
  requireModels(learner, hr)
  return runTeachingWork(
    `Finding study material on “${clip(domain, LONGEST_NAME)}” (${learner.name})`,
    { kind: 'sourcing', agentId, domain, curriculumId: null, moduleOrder: null },
    progress => source({ learner, domain, hr, pages: [...new Set(named)] }, progress),
  )
}

/**
 * An address up to the first sign that no address has. Words of languages without blanks can follow it at once, and
 * endings of Turkish: “https://shop.example/returnsから”, “www.shop.example'dan”.
 */
const PAGE =
  /(?:https?:\/\/|www\.)(?=[\p{L}\p{N}])(?:[!#-&(-;=?-~]|\p{Script=Latin})*(?:(?<![a-z\d])(?:[!#-&(-;=?-~]|[\p{L}\p{M}\p{N}])+)?/giu

/** An address without a page, as in “customer service for our shop www.shop.example”: that says whose work it is. */
const SITE = /^https?:\/\/[^/?#]*\/?$/i

/** The pages that a subject names, as in “our returns, from https://shop.example/returns”. */
const pagesIn = (subject: string): string[] =>
  (subject.match(PAGE) ?? [])
    .map(written => written.replace(written.includes('(') ? /[.,;:!?]+$/ : /[.,;:!?)\]]+$/, ''))
    .map(asAddress)
    .filter(address => !SITE.test(address))

/** Refuses the system's own agents. They have a fixed job, and no tasks for which they could learn. */
export function requireLearner(agentId: string): Agent {
  const agent = getAgent(agentId)
  if (agent?.privilegedRoles.length === 0) return agent
  if (!agent)
    throw new ExplainedError('This agent is gone. Choose another one, and have it learn the subject.')
  throw new ExplainedError('Only agents that you have hired can learn. Choose one of them.')
}

interface Wish {
  readonly learner: Agent
  readonly domain: string
  readonly hr: Agent | null
  /** What the user wants it learnt from; none where HR is to find it. */
  readonly pages: readonly string[]
}

async function source({ learner, domain, hr, pages }: Wish, progress: Progress): Promise<Curriculum> {
  const { signal, tell } = progress
  const { id: agentId } = learner
  console.log(`[Edu] sourcing curriculum for agent ${agentId.slice(0, 8)} — domain "${domain}"`)
  const read = createReader(signal)
  if (pages.length > 0) tell('Reading your pages')
  const contents = await Promise.all(pages.map(read))
  const unread = pages.filter((_page, index) => !contents[index])
  if (unread.length > 0) throw new CurriculumSourcingError(`${unread.join(', ')} can’t be read. ${READABLE}`)
  tell('Planning two ways to learn it')
  const plan = planIn(
    await llm({
      step: 'sourcing',
      agent: hr,
      learner,
      content: planPrompt(domain, pages),
      maxTokens: 5000,
      signal,
    }),
    domain,
  )

  const found = await readPages(
    plan.modules.map(module => withOwn(module, pages)),
    read,
    progress,
  )
  if (found.every(({ sources }) => sources.length === 0)) throw nothingRead(domain)

  const id = randomUUID()
  try {
    const { modules, gaps } = await keep(agentId, id, found)
    signal.throwIfAborted()
    return proposeCurriculum({
      id,
      agent_id: agentId,
      domain,
      modules,
      gaps: [...recommendationsIn(plan.given), ...gaps],
      estimate: estimateFor(modules),
    })
  } catch (error) {
    await withPatience(() => rm(curriculumDir(agentId, id), { recursive: true, force: true, maxRetries: 3 }))
    throw error
  }
}

interface Found {
  readonly module: NewModule
  readonly sources: readonly FetchedSource[]
}

type Read = (url: string) => Promise<string | null>

/** Reads each page once. Both paths often name the same ones. */
function createReader(signal: AbortSignal): Read {
  const pages = new Map<string, Promise<string | null>>()
  return url => {
    const page = pages.get(url) ?? fetchSource(url, signal)
    pages.set(url, page)
    return page
  }
}

/** A module is learnt from those of the user's pages that were chosen for it, or else from all of them. */
function withOwn(module: PlannedModule, pages: readonly string[]): PlannedModule {
  if (pages.length === 0) return module
  const chosen = module.urls.filter(url => pages.includes(url))
  return { ...module, urls: chosen.length > 0 ? chosen : pages }
}

/** Module by module, and the pages of each side by side. */
async function readPages(modules: Plan['modules'], read: Read, { signal, tell }: Progress): Promise<Found[]> {
  const found: Found[] = []
  for (const { urls, ...module } of modules) {
    tell(`Reading pages, module ${found.length + 1} of ${modules.length}`)
    const contents = await Promise.all(urls.map(read))
    signal.throwIfAborted()
    const sources = urls.flatMap((url, index) => {
      const content = contents[index]
      const classes = { provenance_class: classifyProvenance(url), source_type: classifySourceType(url) }
      return content ? { url, content, ...classes } : []
    })
    found.push({ module, sources })
  }
  return found
}

/** Writes the pages to the disk. This waits until all are read, so that a crash before it leaves no files behind. */
async function keep(agentId: string, curriculumId: string, found: readonly Found[]) {
  const modules: PersistedModule[] = []
  const gaps: CurriculumGap[] = []
  for (const { module, sources } of found) {
    const { path_label: path, module_order: order, title } = module
    const label = `${path}#${order} "${title}"`
    try {
      modules.push(await persistModule(agentId, curriculumId, module, sources))
      console.log(`[Edu] module persisted: ${label} with ${sources.length} stored source(s)`)
    } catch (error) {
      gaps.push({ path, module: title, reason: messageOf(error) })
      console.log(`[Edu] module REJECTED: ${label} — ${messageOf(error)}`)
    }
  }
  return { modules, gaps }
}

type PlannedModule = NewModule & { readonly urls: readonly string[] }

interface Plan {
  readonly given: Given
  readonly modules: readonly PlannedModule[]
}

function planIn(answer: string, domain: string): Plan {
  const given = objectIn(answer)
  if (typeof given === 'string') throw noPlan(domain, answer.replace(/```(json)?/g, '').trim())
  const paths = listIn(given.paths).filter(isObject)
  if (paths.length < PATHS.length) throw new ExplainedError('HR plan did not contain two learning paths.')
  const labels = labelsOf(paths)
  return {
    given,
    modules: labels.flatMap((label, index) =>
      listIn(paths[index]?.modules)
        .filter(isObject)
        .map((module, at) => ({
          path_label: label,
          module_order: at + 1,
          title: clip(textIn(module.title), LONGEST_NAME) || `Module ${at + 1}`,
          objectives_json: JSON.stringify(listIn(module.objectives).map(textIn).filter(Boolean)),
          practice_tier: Number(module.practiceTier),
          assessment_design: textIn(module.assessmentDesign),
          threshold: textIn(module.threshold),
          urls: listIn(module.sourceUrls).map(textIn).slice(0, MOST_SOURCES),
        })),
    ),
  }
}

const READABLE =
  'Only public web pages with some text can be learnt from: no PDF, no video, and nothing behind a sign-in.'

const nothingRead = (domain: string) =>
  new CurriculumSourcingError(
    `No study material on “${clip(domain, LONGEST_NAME)}” was found: none of the pages that the model has proposed could be read. Small models often invent addresses. Search again, or name pages yourself.`,
  )

function noPlan(domain: string, said: string): CurriculumSourcingError {
  const beginning = `No curriculum could be sourced for "${domain}".`
  if (!said) {
    return new CurriculumSourcingError(
      `${beginning} The planner returned an empty response — this looks like a truncated or cut-off model stream, not a deliberate decline. Try sourcing the curriculum again; if it keeps happening, check the model provider/connection.`,
    )
  }
  if (said.includes('{')) {
    return new CurriculumSourcingError(
      `${beginning} The planner's answer breaks off or can't be read. Try again, or choose a larger model in Settings → Providers.`,
    )
  }
  return new CurriculumSourcingError(
    `${beginning} The planner answered in prose rather than a plan, which usually means it could not find real, public documentation for this domain. Curricula are built from public sources; for private or in-house knowledge, add it to the agent's Knowledge.md instead. The planner said: "${firstPart(said, 200)}"`,
  )
}

/**
 * The names of the two ways to learn. Those of the model are taken only if they are fit to name folders, too, and
 * differ.
 */
function labelsOf(paths: readonly Given[]): readonly string[] {
  const labels = paths.slice(0, PATHS.length).map(({ label }) => textIn(label))
  const areFit = labels.every(label => isPlainName(label) && label.length <= LONGEST_LABEL)
  return areFit && new Set(labels).size === labels.length ? labels : PATHS
}

const LONGEST_LABEL = 40

const recommendationsIn = ({ humanStudyRecommendations }: Given): CurriculumGap[] =>
  listIn(humanStudyRecommendations)
    .filter(isObject)
    .map(({ title, url, reason }) => {
      console.log(`[Edu] human-study recommendation recorded (not ingested): ${textIn(title)}`)
      return {
        kind: 'human-study-recommended',
        title: textIn(title),
        url: textIn(url),
        reason: `${textIn(reason)} (behind auth/copyright — cited for HUMAN study, deliberately not ingested)`,
      }
    })

const listIn = (given: unknown): readonly unknown[] => (Array.isArray(given) ? given : [])
const textIn = (given: unknown): string => (typeof given === 'string' ? given.trim() : '')

const planPrompt = (domain: string, pages: readonly string[]) => `\
You are the HR (education) agent, planning a training curriculum for another AI agent.

Domain to master: "${domain}"

Propose EXACTLY TWO alternative learning paths. Return JSON only, without Markdown fences, in this shape:
{"paths":[{"label":"path-a","rationale":"...","modules":[{"title":"...","objectives":["..."],"practiceTier":1,"assessmentDesign":"...","threshold":"4/5 scenarios at rubric >=80%","sourceUrls":["https://..."]}]},{"label":"path-b","rationale":"...","modules":[]}],"humanStudyRecommendations":[{"title":"...","url":"https://...","reason":"..."}]}

Rules:
- 3 modules per path, in ascending complexity.
- practiceTier is 1 (paper design) or 3 (supervised real execution), nothing else: tier 2 does not exist.
- 2-4 real, currently live addresses per module in "sourceUrls". Strongly prefer official vendor documentation, such as the AWS documentation site, and actively seek variety of type: tutorials, workshops and guides where they exist, not reference pages alone. A reference-only curriculum teaches recall, not practice.
- Only web pages (HTML) can be read. A PDF, a video or a download is dropped as if it didn't exist: name the web page that says the same.
- Give only exact addresses that you are confident exist. A fabricated address is detected and dropped, and a module whose every address fails is rejected entirely.
- An official vendor course that needs a sign-in or may not be copied, such as AWS Skill Builder, never goes into "sourceUrls". List it under the top-level "humanStudyRecommendations": it is recorded as a declared gap that recommends human study, and never ingested.
- Objectives are concrete and testable.${
  pages.length > 0
    ? `\n- The user has named what is to be learnt from. Use these addresses alone:\n${pages.join('\n')}`
    : ''
}`
