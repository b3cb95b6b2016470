import { markedInFile, STRANGERS } from '../../../contract/workOf.ts'
import { localMinute, withoutHidden } from '../../frame/text/index.ts'
import { appendToAgentFile, promoteToKnowledge } from '../../records/agents/index.ts'
import { getAgentTrustStats } from '../../records/trust/index.ts'

export interface CurationRequest {
  readonly targetAgentId: string
  readonly content: string
  /** Whether the content has strangers' words in it. */
  readonly isByStrangers?: boolean
  /** Where the knowledge comes from; `ref` is the page's address. */
  readonly source:
    | { readonly kind: 'operator' | 'chief' | 'hr' }
    | { readonly kind: 'web'; readonly ref: string }
}

export type CurationResult =
  | { readonly ok: true; readonly file: string; readonly gated: boolean }
  | { readonly ok: false; readonly reason: string }

const FILE = 'Knowledge.md'

/** Adds an entry to an agent's knowledge. If the HR agent wants that itself, the agent has to be autonomous. */
export function requestHrCuration({
  targetAgentId,
  content,
  isByStrangers,
  source,
}: CurationRequest): CurationResult {
  const told = inOneLine(content)
  if (!told) return { ok: false, reason: 'Nothing to record — the content was empty.' }
  const noted = markedInFile(isByStrangers ? `${targetAgentId} ${STRANGERS}` : '', told)
  const entry = `\n- ${noted}\n  _(${originFor(source)}, ${localMinute(new Date()).slice(0, 10)})_\n`
  if (source.kind === 'hr') {
    const answer = promoteToKnowledge(targetAgentId, entry, getAgentTrustStats(targetAgentId).trustMode)
    return { ok: true, file: FILE, gated: answer === 'needs_confirmation' }
  }
  appendToAgentFile(targetAgentId, FILE, entry)
  return { ok: true, file: FILE, gated: false }
}

/**
 * Makes a text one line that can't pass for another entry, a heading or an entry's stamp. Stamps stand on a line of
 * their own, and a bracket that begins like one is read as a quote.
 */
const inOneLine = (content: string) =>
  withoutHidden(content)
    .replace(/[\u00ad\u200b\u200e\u200f\u2060-\u2064\ufeff]+|(?<=[a-z])[\u200c\u200d]+(?=[a-z])/gi, '')
    .replace(/[\s\u0085]+/g, ' ')
    .trim()
    .replace(/[_*]*[(（]\s*[_*]*(?=(?:operator|via chief|hr)\b)([^)）]*)[)）]?[_*]*/gi, '“$1”')

function originFor(source: CurationRequest['source']): string {
  switch (source.kind) {
    case 'operator':
      return 'operator'
    case 'chief':
      return 'via Chief'
    case 'web':
      return `via Chief, from ${pageOf(source.ref)}`
    case 'hr':
      return 'HR'
  }
}

/** A page's address for the stamp. Its brackets are encoded, or they would end the stamp. */
const pageOf = (address: string) =>
  (URL.parse(address)?.href ?? address).replace(/[()]/g, sign => `%${sign.charCodeAt(0).toString(16)}`)
