import type { ProviderUsage, TokenUse } from '../../../../../contract/index.ts'
import { counted, money } from '../../../lib/wording.ts'

interface Description {
  readonly figure: string
  readonly details: string
  /** Why there are no figures, in the provider's words. */
  readonly reason?: string
  /** The share of the credit that is used, from 0 to 1. */
  readonly share?: number
}

/** What an agent has used, as the beginning of a line. Not every vendor tells that. */
export function describeTokens({ totalTokensUsed: tokens, answersNotCounted: others = 0 }: TokenUse): string {
  if (tokens === 0) return others > 0 ? 'Tokens not counted · ' : ''
  const more = others > 0 ? `, ${counted(others, 'answer')} not counted` : ''
  return `${counted(tokens, 'token')}${more} · `
}

export function describeUsage(usage: ProviderUsage): Description {
  switch (usage.status) {
    case 'local':
      return {
        figure: '',
        details: `Runs on this computer, and costs nothing${usage.vendor === 'ollama' ? ', but for its cloud models' : ''}`,
      }
    case 'console':
      return { figure: '', details: 'Shows its figures on its own console' }
    case 'error':
      return {
        figure: '',
        details: 'Its usage can’t be read now; that doesn’t affect your agents’ work.',
        reason: usage.error,
      }
    case 'live':
      return describeFigures(usage)
  }
}

function describeFigures(usage: Extract<ProviderUsage, { status: 'live' }>): Description {
  const { requestsToday, tokensToday = 0, creditsUsed = 0, creditsRemaining, currency = 'USD' } = usage
  if (requestsToday !== undefined) {
    // The vendor's day begins elsewhere than the user's.
    const details = `${counted(requestsToday, 'request')} since midnight UTC`
    return { figure: counted(tokensToday, 'token'), details }
  }
  const figure = money(creditsUsed, currency)
  if (creditsRemaining === undefined) return { figure, details: 'Used so far' }
  const limit = creditsUsed + creditsRemaining
  return {
    figure,
    details: `Used so far, ${money(creditsRemaining, currency)} left`,
    share: limit > 0 ? Math.min(1, creditsUsed / limit) : undefined,
  }
}
