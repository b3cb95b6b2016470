import { type ReactNode, useEffect, useState } from 'react'
import type { ChiefActionRecord } from '../../../../../contract/index.ts'
import type { WorkState } from '../../../../shared/icons.tsx'
import { Markdown } from '../../../../shared/markdown/Markdown.tsx'
import { ErrorLine } from '../../controls/ErrorLine.tsx'
import { cards } from '../cards.ts'
import { lives } from '../talk/conversations.ts'
import type { Said } from '../talk/entry.ts'
import { ActionLine } from './ActionLine.tsx'
import { Gutter } from './Gutter.tsx'
import { ProposalCard } from './ProposalCard.tsx'
import styles from './Said.module.css'

interface SaidRowProps {
  said: Said
  conversation: string
}

/** What one of the two has said, with all that belongs to it. */
export function SaidRow({ said, conversation }: SaidRowProps) {
  const live = lives.useRecord(said.isLive ? said.id : null)
  const { text, actions = [], proposal, failure, cutOff, acquisition, answer } = said
  if (said.by === 'user') {
    return (
      <Row said={said}>
        <p className={styles.own} dir="auto">
          {text}
        </p>
      </Row>
    )
  }

  return (
    <Row said={said}>
      {live?.actions.map((action, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: actions only follow each other
        <ActionLine key={index} {...action} state={action.isRunning ? 'running' : null} />
      ))}
      {actions.map((action, index) => (
        <ActionLine
          // biome-ignore lint/suspicious/noArrayIndexKey: actions only follow each other
          key={index}
          id={action.id}
          title={action.title}
          state={stateOf(action)}
          detail={action.message}
          isLeft={action.ending === 'handoff'}
        />
      ))}
      {(live || text) && <Markdown text={live ? live.text : text} live={live !== undefined} />}
      {live && !live.actions.some(({ isRunning }) => isRunning) && <Silence key={live.text.length} />}
      {cutOff && <p className={`second ${styles.note} ${styles.cutOff}`}>{cutOff.why}</p>}
      <ErrorLine quiet>{failure}</ErrorLine>
      {acquisition && !answer && <p className={`second ${styles.note}`}>What it found is in Approvals.</p>}
      {proposal && <ProposalCard conversation={conversation} entryId={said.id} proposal={proposal} />}
      {answer && cards.map(Card => <Card key={Card.name} answer={answer} conversation={conversation} />)}
    </Row>
  )
}

function stateOf({ status, ending }: Pick<ChiefActionRecord, 'status' | 'ending'>): WorkState | null {
  if (ending === 'handoff') return null
  if (status === 'done') return 'done'
  return ending === 'stopped' ? 'cancelled' : 'failed'
}

const LONG_MS = 10_000

/** Says that all is well while nothing comes. */
function Silence() {
  const [isLong, setLong] = useState(false)
  useEffect(() => {
    const timer = setTimeout(setLong, LONG_MS, true)
    return () => clearTimeout(timer)
  }, [])
  return (
    isLong && (
      <p className={`second ${styles.note}`}>
        Waiting for the model. One that runs on this computer can take minutes.
      </p>
    )
  )
}

function Row({ said, children }: { said: Said; children: ReactNode }) {
  return (
    <li className={styles.row} data-by={said.by} data-live={said.isLive || undefined}>
      <Gutter who={said.by === 'user' ? 'You' : 'Kaelo'} at={said.at} isLive={said.isLive} />
      <div className={styles.said}>{children}</div>
    </li>
  )
}
