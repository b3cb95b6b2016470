import { useState } from 'react'
import type { ProposalDetail } from '../../../contract/index.ts'
import { addressesBehind } from '../../../contract/texts.ts'
import { RegButton } from '../controls/RegButton.tsx'
import { grouped } from '../grouped.ts'
import styles from './Details.module.css'

/** How many details are shown at first, beside those that nobody may miss. */
const MOST = 20
const LINES = 12
const LENGTH = 600
/** Doesn't end inside an emoji. */
const START = new RegExp(`^[\\s\\S]{0,${LENGTH}}`, 'u')
/** A text that consists of addresses. They say where something goes, and are never shortened. */
const ADDRESSES = /^(?:https?:\/\/\S+(?:\n|$))+$/

interface Place {
  /** The beginning of the ids of the buttons that unfold something. */
  readonly regId: string
  readonly surface: string
}

/** What exactly is done: each thing beside its name and set apart, so that none can pass for another. */
export function Details({ details, ...place }: Place & { readonly details: readonly ProposalDetail[] }) {
  const [isWhole, setWhole] = useState(false)
  if (details.length === 0) return null
  const later = new Set(details.filter(({ isWeighty }) => !isWeighty).slice(MOST))
  const first = details.filter(detail => !later.has(detail))
  return (
    <div className={styles.room}>
      <dl className={styles.details}>
        {(isWhole ? details : first).map((detail, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: several can have the same name, and they never change
          <Detail key={index} {...place} regId={`${place.regId}.${index}`} {...detail} />
        ))}
        {later.size > 0 && (
          <dd className={styles.rest}>
            {!isWhole && <Missed shown={textOf(first)} whole={textOf(details)} />}
            <Unfold {...place} regId={`${place.regId}.all`} isWhole={isWhole} onChange={setWhole}>
              Show all {grouped(details.length)} entries
            </Unfold>
          </dd>
        )}
      </dl>
    </div>
  )
}

const textOf = (details: readonly ProposalDetail[]) => details.map(({ value }) => value).join('\n')

function Detail({ label, value, present, isWeighty, parts = [], ...place }: Place & ProposalDetail) {
  return (
    <>
      <dt className="second">{label}</dt>
      <dd className={styles.value}>
        <Text {...place} text={value} isKept={isWeighty} />
        {present !== undefined && (
          <div className={styles.present}>
            <span className="second">instead of</span>
            <Text {...place} regId={`${place.regId}.present`} text={present} />
          </div>
        )}
        <Details {...place} details={parts} />
      </dd>
    </>
  )
}

function Text({ text, isKept, ...place }: Place & { text: string; isKept?: boolean }) {
  const [isWhole, setWhole] = useState(false)
  const start = isKept || ADDRESSES.test(text) ? text : startOf(text)
  const isLong = start.length < text.length
  return (
    <>
      <div className={styles.text} dir="auto">
        {isLong && !isWhole ? `${start.trimEnd()}…` : text}
      </div>
      {isLong && !isWhole && <Missed shown={start} whole={text} />}
      {isLong && (
        <Unfold {...place} isWhole={isWhole} onChange={setWhole}>
          Show all {grouped(text.length)} characters
        </Unfold>
      )}
    </>
  )
}

/** As much of a long text as is shown at first. */
function startOf(text: string): string {
  const lines = text.split('\n', LINES).join('\n')
  return lines.length > LENGTH ? (START.exec(lines)?.[0] ?? '') : lines
}

/** The addresses that somebody would miss who only reads the beginning. */
function Missed({ shown, whole }: { shown: string; whole: string }) {
  const missed = addressesBehind(shown, whole)
  return missed && <strong className={styles.missed}>Further down: {missed}</strong>
}

interface UnfoldProps extends Place {
  readonly isWhole: boolean
  onChange(isWhole: boolean): void
  readonly children: React.ReactNode
}

const Unfold = ({ isWhole, onChange, children, ...place }: UnfoldProps) => (
  <RegButton
    {...place}
    className={`button small bare ${styles.whole}`}
    aria-expanded={isWhole}
    onClick={() => onChange(!isWhole)}
  >
    {isWhole ? 'Show less' : children}
  </RegButton>
)
