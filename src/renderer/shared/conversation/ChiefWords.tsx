import type { ChiefActionRecord, ChiefLive } from '../../../contract/index.ts'
import { ErrorLine } from '../ErrorLine.tsx'
import { Markdown } from '../markdown/Markdown.tsx'
import { ActionLine, stateOfAction } from './ActionLine.tsx'
import styles from './Conversation.module.css'
import { Deeds } from './Deeds.tsx'
import type { Said } from './entry.ts'

interface ChiefWordsProps {
  said: Pick<Said, 'text' | 'actions' | 'undone' | 'cutOff' | 'failure' | 'acquisition' | 'answer'>
  /** The turn as far as it has come, if it is still under way. */
  live?: ChiefLive
  /** Whether the reply was being written while the user watched. */
  isFresh?: boolean
}

/**
 * Whether an action has failed, and then succeeded at a later try. Such a failure isn't shown, unless it has told a site
 * something.
 */
const isCorrected = (actions: readonly ChiefActionRecord[], index: number) =>
  actions[index]?.status === 'error' &&
  !actions[index]?.sought &&
  actions.slice(index + 1).some(({ id, status }) => id === actions[index]?.id && status !== 'error')

/** What the chief has done and said in a turn; not what waits for the user. */
export function ChiefWords({ said, live, isFresh = live !== undefined }: ChiefWordsProps) {
  const { text, actions = [], undone, cutOff, failure, acquisition, answer } = said
  return (
    <>
      {live?.actions.map((action, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: actions only follow each other
        <ActionLine key={index} {...action} state={action.isRunning ? 'running' : null} />
      ))}
      {actions.map(
        (action, index) =>
          !action.deed &&
          !isCorrected(actions, index) && (
            <ActionLine
              // biome-ignore lint/suspicious/noArrayIndexKey: actions only follow each other
              key={index}
              id={action.id}
              title={action.title}
              state={stateOfAction(action)}
              detail={action.message}
              ending={action.ending}
              sought={action.sought}
            />
          ),
      )}
      {(live || text) && (
        <Markdown text={live ? live.text : text} live={live !== undefined} isWhole={isFresh} />
      )}
      {cutOff && <p className={`second ${styles.note} ${styles.cutOff}`}>{cutOff.why}</p>}
      <ErrorLine quiet>{failure}</ErrorLine>
      <Deeds actions={actions} undone={undone} />
      {acquisition && !answer && <p className={`second ${styles.note}`}>What it found is in Approvals.</p>}
    </>
  )
}
