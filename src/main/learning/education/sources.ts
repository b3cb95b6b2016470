import type { CurriculumSource } from '../../../contract/index.ts'
import { fetchOneRaw } from '../../services/browser/index.ts'

const READER = {
  userAgent: 'DuvevOV-Researcher (curriculum sourcing; content stored locally)',
  timeoutMs: 15_000,
}
const LEAST_HTML = 2000
/**
 * Many sites answer any address with a short page, which only says that there is nothing. So a page needs this much
 * text to count.
 */
const LEAST_TEXT = 200

/** A public page as it came, or null where there is nothing to learn from. */
export async function fetchSource(url: string, signal?: AbortSignal): Promise<string | null> {
  const { read, rawHtml = '', ownText = '' } = await fetchOneRaw(url, LEAST_TEXT, signal, READER)
  const isEnough = read.ok && ownText.length >= LEAST_TEXT && rawHtml.length >= LEAST_HTML
  if (isEnough) return rawHtml
  console.log(`[Edu] source DROPPED (unfetchable/too small): ${url}${read.ok ? '' : ` — ${read.error}`}`)
  return null
}

const TYPES: readonly (readonly [RegExp, CurriculumSource['source_type']])[] = [
  [/tutorial|getting-started|get-started|quickstart|walkthrough|hands-on|step-by-step/, 'tutorial'],
  [/workshop|labs?[./-]/, 'workshop'],
  [/white-?paper|\.pdf/, 'whitepaper'],
  [/course|training|academy|skillbuilder|learn\./, 'course'],
]

export const classifySourceType = (url: string): CurriculumSource['source_type'] =>
  TYPES.find(([words]) => words.test(url.toLowerCase()))?.[1] ?? 'reference'

const PROVENANCES: readonly (readonly [RegExp, CurriculumSource['provenance_class']])[] = [
  [/^(docs\.aws\.amazon|learn\.microsoft)\.com$/, 'official-vendor-docs'],
  [/skillbuilder|training|academy|learn\./, 'vendor-training-path'],
  [/^(docs|developer)\.|\.docs\.|documentation/, 'official-vendor-docs'],
  [/aws\.amazon\.com|cloud\.google\.com|azure\.microsoft\.com/, 'official-vendor-docs'],
]

export function classifyProvenance(url: string): CurriculumSource['provenance_class'] {
  const host = URL.parse(url)?.hostname ?? ''
  return PROVENANCES.find(([hosts]) => hosts.test(host))?.[1] ?? 'reputable-third-party'
}
