import { useState } from 'react'
import type { ProposalDetail } from '../../../../../contract/index.ts'
import { addressesBehind } from '../../../../../contract/texts.ts'
import type { Proposal } from '../../../../shared/conversation/entry.ts'
import { RegButton } from '../../../../shared/index.ts'
import { counted } from '../../../lib/wording.ts'
import styles from './ProposalCard.module.css'

/** What exactly would be done: each thing beside its name, so that none can pass for another. */
export function ProposalDetails({ id, proposal }: { id: string; proposal: Proposal }) {
  const { details, paramsSummary } = proposal
  if (!details) return <p className={styles.text}>{paramsSummary === '(no params)' ? '' : paramsSummary}</p>
  if (details.length === 0) return null
  return (
    <dl className={styles.details}>
      {details.map((detail, index) => (
        <Detail key={detail.label} regId={`chief.detail.${id}.${index}`} {...detail} />
      ))}
    </dl>
  )
}

const LINES = 4
/** A text that consists of addresses. They say where something goes, and are never shortened. */
const ADDRESSES = /^(?:https?:\/\/\S+(?:\n|$))+$/

/** As much of a long text as is shown at first. */
function startOf(text: string): string {
  const lines = text.split('\n', LINES).join('\n')
  return /^[\s\S]{0,280}/u.exec(lines)?.[0] ?? ''
}

function Detail({ regId, label, value }: ProposalDetail & { regId: string }) {
  const [isWhole, setWhole] = useState(false)
  const start = ADDRESSES.test(value) ? value : startOf(value)
  const isLong = start.length < value.length
  const missed = isLong && !isWhole ? addressesBehind(start, value) : ''
  return (
    <>
      <dt className="second">{label}</dt>
      <dd className={styles.text} dir="auto">
        {isLong && !isWhole ? `${start.trimEnd()}…` : value}
        {missed && <strong className={styles.missed}>Further down: {missed}</strong>}
        {isLong && (
          <RegButton
            regId={regId}
            surface="chief"
            className={`button small bare ${styles.whole}`}
            aria-expanded={isWhole}
            onClick={() => setWhole(!isWhole)}
          >
            {isWhole ? 'Show less' : `Show all ${counted(value.length, 'character', 'characters')}`}
          </RegButton>
        )}
      </dd>
    </>
  )
}
