/*
 * Draws the row of conversation tabs, with the meeting's tab at the end while
 * `transcript.isThere`. The row keeps no state of its own: choosing and closing go to the
 * callbacks by conversation id, and the meeting's tab calls `transcript.open`. An open transcript
 * takes the highlight, so no conversation's tab is active then, even if `active` still names one.
 * Each tab reads its conversation's record and the task under way to find its words and its state.
 */
import { isWaiting } from '../../../../shared/conversation/entry.ts'
import { Icon, RegButton, StateGlyph } from '../../../../shared/index.ts'
import { TabRow } from '../../controls/TabRow.tsx'
import { isRecorded, meeting } from '../../meeting/meeting.ts'
import type { useReadingAlong } from '../../meeting/useTranscript.ts'
import { useTaskUnderWay } from '../screenTask/runs.ts'
import { conversations } from '../talk/conversations.ts'
import styles from './ChiefTabs.module.css'
import type { Tab } from './useTabs.ts'

interface ChiefTabsProps {
  tabs: readonly Tab[]
  active: string | null
  /** The titles of stored conversations, by their ids. */
  titles: ReadonlyMap<string, string>
  onChoose(conversation: string): void
  onClose(conversation: string): unknown
  transcript: ReturnType<typeof useReadingAlong>
}

/**
 * Keys and reg ids are made from `tab.id` and not from the conversation, because a tab can pass to
 * another one: useTabs puts a conversation in the place of an unused one and keeps the tab's id.
 */
export function ChiefTabs({ tabs, active, titles, onChoose, onClose, transcript }: ChiefTabsProps) {
  return (
    <TabRow
      label="Conversations"
      regId="chief.tabs"
      surface="chief"
      chosen={transcript.isOpen || active}
      className={styles.tabs}
    >
      {tabs.map(tab => (
        <OneTab
          key={tab.id}
          {...tab}
          title={titles.get(tab.conversation)}
          isActive={tab.conversation === active && !transcript.isOpen}
          onChoose={() => onChoose(tab.conversation)}
          onClose={() => onClose(tab.conversation)}
        />
      ))}
      {transcript.isThere && <MeetingTab isActive={transcript.isOpen} onChoose={transcript.open} />}
    </TabRow>
  )
}

interface OneTabProps extends Tab {
  title: string | undefined
  isActive: boolean
  onChoose(): void
  onClose(): unknown
}

function OneTab({ id, conversation, title, isActive, onChoose, onClose }: OneTabProps) {
  // A conversation without a record counts as one with no entries and no turns.
  const { entries = [], turns = [] } = conversations.useRecord(conversation) ?? {}
  // A stored title goes first, then the first 100 characters of the user's earliest entry.
  const words = title ?? entries.find(({ by }) => by === 'user')?.text.slice(0, 100) ?? 'New conversation'
  const task = useTaskUnderWay()
  // The hook gives every tab the same task, so it counts only where the conversation is its own.
  const ofTask = task?.conversation === conversation ? task.state : null
  const isAsking = entries.some(isWaiting) || ofTask === 'waiting'
  // A question to the user outranks running work, and a turn outranks the task's own state. With
  // one turn and an entry that waits, the tab shows `waiting`; with the turn alone, `running`;
  // with neither, the task's state, or no glyph if that is null.
  const state = isAsking ? 'waiting' : turns.length > 0 ? 'running' : ofTask

  return (
    <div className={styles.one} data-active={isActive || undefined}>
      <RegButton
        regId={`chief.tab.${id}`}
        surface="chief"
        role="tab"
        aria-selected={isActive}
        title={words}
        className={`tab ${styles.tab}`}
        onClick={onChoose}
      >
        {state && (
          <span className={styles.state} data-state={state}>
            <StateGlyph state={state} />
          </span>
        )}
        <span className={styles.title} dir="auto">
          {words}
        </span>
      </RegButton>
      <RegButton
        regId={`chief.tab.close.${id}`}
        surface="chief"
        label={`Close ${words}`}
        className={`icon-button ${styles.close}`}
        onClick={onClose}
      >
        <Icon name="cross" size={12} />
      </RegButton>
    </div>
  )
}

/** What is said in the meeting. It can't be closed while there is one. */
function MeetingTab({ isActive, onChoose }: Pick<OneTabProps, 'isActive' | 'onChoose'>) {
  // The phase decides only on the recording mark; whether this tab is there at all is up to
  // ChiefTabs.
  const { phase, title } = meeting.useValue()
  return (
    <RegButton
      regId="chief.meeting"
      surface="chief"
      role="tab"
      aria-selected={isActive}
      title={title}
      className={`tab ${styles.tab} ${styles.meeting}`}
      onClick={onChoose}
    >
      {isRecorded(phase) && <span className={styles.recording} />}
      <span className={styles.title} dir="auto">
        {title}
      </span>
    </RegButton>
  )
}
