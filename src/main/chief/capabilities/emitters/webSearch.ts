import { ExplainedError } from '../../../frame/errors/index.ts'
import { clip } from '../../../frame/text/index.ts'
import { webSearch as search } from '../../../services/search/index.ts'
import type { CapabilityParams } from '../catalogue/index.ts'
import { asUntrustedEnvelope } from '../envelope.ts'
import { textParam } from './emitter.ts'

const LONGEST_SNIPPET = 1500

export async function webSearch(params: CapabilityParams) {
  const query = textParam(params.query)?.trim()
  if (!query) throw new ExplainedError('No search query given.')
  const outcome = await search(query, { count: Number(params.count) || undefined })
  if (!outcome.success) throw new ExplainedError(outcome.error || 'search failed')

  const { results } = outcome
  console.log(`[Web:search] "${query.slice(0, 60)}" → ${results.length} result(s)`)
  return {
    query,
    resultCount: results.length,
    content:
      results.length === 0
        ? 'Nothing was found. Other words may find more.'
        : asUntrustedEnvelope(
            results.map(({ url, title, description }) => ({
              ok: true,
              url,
              title,
              text: clip(description, LONGEST_SNIPPET) || '(no snippet)',
            })),
          ),
  }
}
