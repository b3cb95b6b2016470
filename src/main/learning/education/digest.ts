import { setImmediate } from 'node:timers/promises'
import type { Agent, CurriculumSource, DigestSpan, ModuleRunStart } from '../../../contract/index.ts'
import { ExplainedError, messageOf } from '../../frame/errors/index.ts'
import { workOnFiles } from '../../frame/fileWork/index.ts'
import { firstPart } from '../../frame/text/index.ts'
import { isObject } from '../../models/asking/index.ts'
import { asStudyMaterial, llmObject } from './model.ts'

/**
 * Names the way in which a page is turned into text. The places of passages are counted in that text, so they hold only
 * for the same way.
 */
const NORMALIZATION_VERSION = 'htmlToText-v1'
/** The same, with the signs that pages write in code, and long words in one piece. Whoever studies reads this text. */
const WITH_SIGNS = 'htmlToText-v3'

const SHORTEST_QUOTE = 20
/**
 * How many characters of each page a model reads: at first the larger number, then half of it as often as it can't hold
 * that.
 */
const [MOST_READ, LEAST_READ] = [12_000, 1500]

export interface StudyPage extends Pick<CurriculumSource, 'url' | 'local_path'> {
  /** Without signs such as “<” and “€”, where they are written in code. Passages have had their places in this. */
  readonly text: string
  readonly seen: string
  /** Where its own text begins in what is seen, behind its menus. */
  readonly begin: number
}

/** What an agent studies: passages of the stored pages, word for word. */
export interface StudyDigest {
  readonly digestText: string
  readonly spans: readonly DigestSpan[]
  readonly proposed: number
  readonly dropped: number
}

/** The stored pages as they were when the user agreed to them. */
export async function readStudyPages(
  sources: readonly CurriculumSource[],
): Promise<{ pages: StudyPage[]; ingestion: ModuleRunStart['ingestion'] }> {
  const read = await workOnFiles(
    'readPages',
    sources.map(({ local_path: path, hash }) => ({ path, hash })),
  ).catch(error => {
    const sentence = 'A page that was stored for this module can’t be read. Have its curriculum sourced anew.'
    throw new ExplainedError(messageOf(error), sentence, { cause: error })
  })
  const pages = sources.map(({ url, local_path }, index) => {
    const { text = null, seen = '', begin = 0 } = read[index] ?? {}
    if (text !== null) return { url, local_path, text, seen, begin }
    throw new ExplainedError(
      `INGESTION HASH MISMATCH for ${local_path} — stored material has been altered since retrieval.`,
    )
  })
  const ingestion = sources.map(({ url, local_path: localPath, hash }, index) => ({
    url,
    localPath,
    hash,
    verified: true as const,
    bytes: read[index]?.bytes ?? 0,
  }))
  return { pages, ingestion }
}

/** Has HR choose passages, and keeps those that stand in the pages. Nothing that a model has written itself is studied. */
export async function buildExtractiveDigest(
  pages: readonly StudyPage[],
  objectives: readonly string[],
  moduleTitle: string,
  { hr, learner, moduleRunId }: Readonly<Record<'hr' | 'learner', Agent>> & { readonly moduleRunId?: string },
  signal?: AbortSignal,
): Promise<StudyDigest> {
  const promptWith = (length: number) => digestPrompt(pages, objectives, moduleTitle, length)
  let length = MOST_READ
  const answer = await llmObject({
    step: 'digest',
    agent: hr,
    learner,
    content: promptWith(length),
    maxTokens: 2500,
    moduleRunId,
    signal,
    shorten(request) {
      length /= 2
      return length < LEAST_READ
        ? undefined
        : { ...request, messages: [{ role: 'user', content: promptWith(length) }] }
    },
  })

  const proposed = Array.isArray(answer.spans) ? answer.spans : []
  const spans: DigestSpan[] = []
  for (const given of proposed) {
    const span = isObject(given) ? findSpan(pages, given.sourceIndex, given.quote) : null
    if (span) spans.push(span)
    // A page can be huge, and the windows are answered in between.
    await setImmediate()
  }
  if (spans.length === 0) {
    throw new ExplainedError(
      'Extractive digest produced zero verbatim spans — refusing to fall back to generated material.',
      `None of the passages that ${hr.name} has chosen stands in the pages of this module, so there is nothing to study. Try again, or give ${hr.name} a larger model.`,
    )
  }
  const dropped = proposed.length - spans.length
  console.log(
    `[Edu:digest] ${spans.length} verbatim span(s) accepted, ${dropped} dropped — every span offset-verified against stored bytes`,
  )
  return { digestText: textOf(spans), spans, proposed: proposed.length, dropped }
}

function findSpan(pages: readonly StudyPage[], index: unknown, given: unknown): DigestSpan | null {
  const page = pages[Number(index ?? 1) - 1]
  const quote = typeof given === 'string' ? given.trim() : ''
  if (!page || quote.length < SHORTEST_QUOTE) return null
  const { url, local_path: localPath, text, seen } = page
  const before = text.indexOf(quote)
  const [start, normalization] =
    before >= 0 ? [before, NORMALIZATION_VERSION] : [seen.indexOf(quote), WITH_SIGNS]
  if (start < 0) {
    console.log(`[Edu:digest] span DROPPED (not verbatim in ${url}): "${firstPart(quote, 60)}…"`)
    return null
  }
  return { url, localPath, start, end: start + quote.length, quote, normalization }
}

const textOf = (spans: readonly DigestSpan[]): string =>
  [...Map.groupBy(spans, ({ url }) => url)]
    .map(([url, chosen]) =>
      [
        `FROM ${url}`,
        `(full stored source: ${chosen[0]?.localPath})`,
        ...chosen.map(
          ({ quote, start, end, normalization }) =>
            `» "${quote}" [chars ${start}-${end} of the ${normalization} text]`,
        ),
      ].join('\n'),
    )
    .join('\n\n')

/** What stands before a page's own text follows it: some pages mark only their comments as that. */
const studyText = ({ seen, begin }: StudyPage) => `${seen.slice(begin)}\n${seen.slice(0, begin)}`.trim()

const digestPrompt = (
  pages: readonly StudyPage[],
  objectives: readonly string[],
  title: string,
  length: number,
) => `\
You are the HR (education) agent, preparing an EXTRACTIVE study digest for the module "${title}".

Learning objectives:
${asList(objectives)}

Sources (numbered, normalized text):
${asStudyMaterial(
  pages
    .map((page, index) => `SOURCE ${index + 1} (${page.url}):\n${firstPart(studyText(page), length)}`)
    .join('\n\n'),
)}

Select 8-14 passages that best serve the objectives. Return JSON only, without fences:
{"spans":[{"sourceIndex":1,"quote":"..."}]}

ABSOLUTE RULE: each quote is copied character for character from the source text above, 1 to 4 sentences. No paraphrase, no ellipsis, no edits. Any quote that is not an exact substring is discarded.`

export const asList = (entries: readonly string[]): string => entries.map(entry => `- ${entry}`).join('\n')
