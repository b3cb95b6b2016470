/*
 * Looks for one kind of action that has been approved often enough to deserve a standing rule, and
 * asks the user about it. TrustOffer loads the patterns and policies, and worthARule picks the
 * candidate. Offer then either has the chief propose the policy or records the refusal. That
 * record lives in localStorage as a count for each platform and action, which worthARule reads at
 * the next search, so a refusal postpones the question instead of ending it.
 */
import { useEffect, useState } from 'react'
import { ALWAYS_ASKED } from '../../../../../contract/governance.ts'
import type { Policy, TrustPattern } from '../../../../../contract/index.ts'
import { isServedBy } from '../../../../../contract/platforms.ts'
import { DEFAULT_WS_ID } from '../../../../../contract/workspace.ts'
import {
  ErrorLine,
  isFailure,
  RegButton,
  RegField,
  StateGlyph,
  useAction,
  useRequest,
} from '../../../../shared/index.ts'
import styles from './ProposalCard.module.css'
import said from './Said.module.css'

/** How often each kind of action had been approved when its rule was declined. Twice that is worth another question. */
const DECLINED = 'tavik:declinedRules'

/** Offers a rule for what the user has always approved so far. */
export function TrustOffer() {
  const offer = useRequest(async () => {
    const { listTrustPatterns, listPolicies } = window.tavik.governance
    const patterns = await listTrustPatterns(DEFAULT_WS_ID)
    // Spares the request for the policies when no pattern could lead to an offer anyway.
    if (!patterns.some(({ promotable }) => promotable)) return null
    return worthARule(patterns, await listPolicies(DEFAULT_WS_ID))
  })
  const { value, again } = offer
  // An offer stays until the user has answered it, and they read there what came of it.
  useEffect(
    () => window.tavik.ui.onStateChanged(({ domain }) => void (domain === 'governance' && !value && again())),
    [value, again],
  )
  // Null while loading as well as when nothing is worth a rule, so nothing flickers in before the
  // search is done.
  return value ? <Offer pattern={value} /> : null
}

function Offer({ pattern }: { pattern: TrustPattern }) {
  const { actionCategory, called, platformId, approvedCount } = pattern
  // Only informs the user how far the rule would reach. The card doesn't wait for it: until the
  // aliases arrive, or if there are none, the brackets are left out.
  const accounts = useRequest(async () => {
    const connected = await window.tavik.platforms.list(DEFAULT_WS_ID)
    return connected
      .filter(account => isServedBy(platformId, account.platformId))
      .map(({ alias }) => alias)
      .join(', ')
  }, [platformId])
  const [reason, setReason] = useState('')
  const [outcome, setOutcome] = useState<string | null>(null)
  // Three ways out: a failure is passed on as it is, an answer that proposes nothing is reshaped
  // into a failure so that its reason appears in the error line, and a real proposal sets the
  // outcome. In the first two cases the card stays and can be tried again.
  const proposing = useAction(async () => {
    const answer = await window.tavik.chief.proposePolicy(actionCategory, platformId)
    if (isFailure(answer)) return answer
    if (!answer.proposed) return { ok: false, error: answer.reason }
    setOutcome(`${answer.title}: it applies once you ratify it in Settings → Governance, under Policies.`)
    return answer
  })
  // The order matters: the count is stored only after the chief has taken the refusal. If that
  // call throws, nothing is recorded and the card remains.
  const declining = useAction(async () => {
    const { chief, governance } = window.tavik
    await chief.declineProposal(actionCategory, reason.trim() || 'No reason given.')
    // More may have been approved since the offer was made.
    const now = await governance.getTrustPattern(DEFAULT_WS_ID, actionCategory, platformId)
    // Falls back on the count from the offer when the pattern can't be found any more.
    const count = now?.approvedCount ?? approvedCount
    // Spreads the earlier refusals first, so the others are kept and an older count for the same
    // kind is overwritten. Declining "Add" in "notion" at 5 approvals stores 5 under "notion/Add",
    // and the question returns at 10.
    localStorage.setItem(DECLINED, JSON.stringify({ ...declinedRules(), [kindOf(pattern)]: count }))
    setOutcome('You declined. Kaelo goes on asking each time.')
  })

  // Replaces the whole card, buttons included, so an offer can't be answered a second time once it
  // has an outcome.
  if (outcome) return <p className={`second ${said.line}`}>{outcome}</p>
  return (
    <div className={said.line}>
      <section className={styles.card} data-state="waiting" aria-label="Proposed rule">
        <p className={`caption ${styles.state}`}>
          <StateGlyph state="waiting" /> Waits for you
        </p>
        <h3 className={styles.title}>
          Always approve “{called ?? actionCategory}” in {titled(platformId ?? '')} without asking?
        </h3>
        <p className={styles.text}>
          You have approved it {approvedCount} times and never declined. Kaelo would write the rule, and you
          ratify it.
        </p>
        <p className={styles.text}>
          It would hold for every account there{accounts.value && ` (${accounts.value})`}, and for all agents,
          even those whose access asks for approval.
        </p>
        <RegField
          regId="chief.rule-reason"
          surface="chief"
          className={`field small ${styles.reason}`}
          placeholder="Reason (optional)"
          value={reason}
          onChange={event => setReason(event.target.value)}
        />
        <div className={styles.answers}>
          <RegButton
            regId="chief.approve.rule"
            surface="chief"
            className="button primary"
            disabled={proposing.underWay}
            onClick={() => proposing.run()}
          >
            Write the rule
          </RegButton>
          <RegButton
            regId="chief.decline.rule"
            surface="chief"
            className="button"
            disabled={declining.underWay}
            onClick={() => declining.run()}
          >
            Decline
          </RegButton>
        </div>
        <ErrorLine>{proposing.error ?? declining.error}</ErrorLine>
      </section>
    </div>
  )
}

/** Two services can each have an action of this name. */
const kindOf = ({ platformId, actionCategory }: Pick<TrustPattern, 'platformId' | 'actionCategory'>) =>
  `${platformId}/${actionCategory}`

/** "google_sheets" is "Google Sheets". */
const titled = (id: string) =>
  id.replace(/(^|_)(\w)/g, (_all, gap, letter) => (gap && ' ') + letter.toUpperCase())

/** An action in a service that has never had a rule, and was not declined lately. No other rule would have an effect. */
function worthARule(patterns: readonly TrustPattern[], policies: readonly Policy[]): TrustPattern | null {
  const declined = declinedRules()
  // Flattens the policies into the same keys that kindOf gives a pattern: one for "notion" with
  // the categories "Add" and "Change" yields "notion/Add" and "notion/Change".
  const ruled = policies.flatMap(({ scope: { platformId = null, actionCategories } }) =>
    actionCategories.map(actionCategory => kindOf({ platformId, actionCategory })),
  )
  // Takes the first match in the order the patterns came, so there is one offer at a time. A kind
  // that was never declined has a threshold of 2 × 0 = 0, which leaves the decision to promotable.
  // One declined at 20 needs 40.
  const found = patterns.find(
    pattern =>
      pattern.promotable &&
      pattern.platformId !== null &&
      pattern.actionCategory !== ALWAYS_ASKED &&
      !ruled.includes(kindOf(pattern)) &&
      pattern.approvedCount >= 2 * (declined[kindOf(pattern)] ?? 0),
  )
  return found ?? null
}

/**
 * Nothing stored yet reads as an empty record, so callers can look up or spread it without a
 * check.
 */
const declinedRules = (): Record<string, number> => JSON.parse(localStorage.getItem(DECLINED) ?? '{}')
