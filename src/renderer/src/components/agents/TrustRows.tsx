import type { ReactNode } from 'react'
import type { TrustEvidence, TrustMode, TrustSuggestion } from '../../../../contract/index.ts'
import { capitalised, shortWhen } from '../../lib/wording.ts'
import styles from './AgentCard.module.css'
import type { Trust } from './useTrust.ts'

const MODES: Readonly<Record<TrustMode, string>> = {
  supervised: 'Supervised',
  semi: 'Semi',
  autonomous: 'Autonomous',
}

const SUGGESTED: Readonly<Record<TrustSuggestion, TrustMode>> = {
  promote_to_semi: 'semi',
  promote_to_autonomous: 'autonomous',
  demote_to_semi: 'semi',
  demote_to_supervised: 'supervised',
}

const DECISIONS: Readonly<Record<TrustEvidence['decision'], string>> = {
  approved: 'Approved',
  rejected: 'Rejected',
  skipped: 'Skipped',
  overridden: 'Changed',
}

/** How much the agent may do alone, and what speaks for it. */
export function TrustRows({ trust: { stats, last } }: { trust: Trust }) {
  const { trustMode, trustSuggestion, tasksCompleted, tasksApproved, tasksRejected } = stats
  return (
    <dl className={styles.trust}>
      <Row name="Trust">{MODES[trustMode]}</Row>
      {trustSuggestion && <Row name="Suggested">{MODES[SUGGESTED[trustSuggestion]]}</Row>}
      <Row name="Approved">{tasksCompleted > 0 ? `${tasksApproved} of ${tasksCompleted}` : 'None yet'}</Row>
      {tasksRejected > 0 && <Row name="Rejected">{tasksRejected}</Row>}
      {last && (
        <Row name="Last" about={inWords(last.actionCategory)}>
          {DECISIONS[last.decision]} {shortWhen(last.createdAt)}
        </Row>
      )}
    </dl>
  )
}

function Row({ name, about, children }: { name: string; about?: string; children: ReactNode }) {
  return (
    <div>
      <dt>{name}</dt>
      <dd>{children}</dd>
      {about && <dd title={about}>{about}</dd>}
    </div>
  )
}

/** "skill-install" reads "Skill install". */
const inWords = (category: string): string =>
  capitalised(category.replaceAll(/[_-]+/g, ' ').replace(/^cu escalation:/, 'computer use: '))
