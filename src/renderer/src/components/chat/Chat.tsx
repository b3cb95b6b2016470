/*
 * Puts the tabs, the open conversations, the meeting transcript, the log and the composer into one
 * column, and ties the voice and task stores to the active tab. useTabs decides which
 * conversations are open and which is active; each open one keeps a mounted ChiefPanel, and only
 * the active one is visible. The transcript takes the place of the panels, and the log makes what
 * lies under it inert. Whatever brings a conversation to the front therefore goes through
 * openAndShow, which closes both first.
 */
import { memo, useEffect, useRef } from 'react'
import { ErrorLine, Icon, onControlWanted, RegButton, useLatest } from '../../../shared/index.ts'
import { C } from '../../palette.ts'
import { ConversationLog } from '../conversations/ConversationLog.tsx'
import { JoinCards, joins } from '../meeting/JoinCards.tsx'
import { StartButton } from '../meeting/MeetingStart.tsx'
import { MeetingFoot, Transcript } from '../meeting/Transcript.tsx'
import { useReadingAlong } from '../meeting/useTranscript.ts'
import { hearFor } from '../voice/pushToTalk.ts'
import { UnsentSpeech } from '../voice/UnsentSpeech.tsx'
import styles from './Chat.module.css'
import { ChiefOffer } from './ChiefOffer.tsx'
import { ChiefPanel } from './ChiefPanel.tsx'
import { Composer } from './Composer.tsx'
import { followTasks, useTaskUnderWay } from './screenTask/runs.ts'
import { ChiefTabs } from './tabs/ChiefTabs.tsx'
import { useTabs } from './tabs/useTabs.ts'
import { useTitles } from './tabs/useTitles.ts'
import { conversations, drafts, shownConversation } from './talk/conversations.ts'
import { followChief } from './talk/follow.ts'
import { useMeetingNews } from './talk/meetingNews.ts'
import { hearStop, takeSpoken } from './talk/turn.ts'
import { useChief } from './useChief.ts'
import { useFocusKept } from './useFocusKept.ts'
import { useLog } from './useLog.ts'
import { useRefusals } from './useRefusals.ts'

/** The conversations with the chief; lying, they are one line along the foot of the window. */
export const Chat = memo(function Chat({ lying }: { lying: boolean }) {
  const { all, active, openings, error, open, bringBack, begin, close, forget } = useTabs()
  const chief = useChief()
  const { titles, again: readTitles } = useTitles(active)
  const log = useLog()
  const transcript = useReadingAlong()
  // There may be no active conversation, or no record of it yet; the defaults then stand for one
  // without turns or a notice.
  const { turns = [], notice = null } = conversations.useRecord(active) ?? {}
  const task = useTaskUnderWay()
  const isMeetingDue = joins.useValue().length > 0
  // Holds an id only while the task waits, so it changes when the waiting begins or ends, and the
  // effect that depends on it runs just then.
  const waitsIn = task?.state === 'waiting' ? task.conversation : null
  const chat = useRef<HTMLDivElement>(null)
  const field = useRef<HTMLTextAreaElement>(null)
  useFocusKept(chat, field)
  // Null unless isMissing is strictly false, so a chief that isn't settled yet is treated like a
  // missing one. The panels and the meeting button follow the same test.
  const shown = chief.isMissing === false ? active : null
  useRefusals(shown)
  useMeetingNews(shown)
  // Both are handed to useEffect directly: they start on mount, and a function they return would
  // run on unmount.
  useEffect(followChief, [])
  useEffect(followTasks, [])
  useEffect(() => {
    // Without an active conversation nothing is registered, and what was registered before stays.
    if (!active) return
    shownConversation.set(active)
    window.tavik.voice.activeSession(active)
    // The callbacks keep the `active` of this run, so speech goes to the conversation they were
    // made for. A change of tab runs the effect again and registers new ones.
    hearFor({
      say(text, isUnheard) {
        // The user may have closed it since they spoke.
        bringBack(active)
        // bringBack comes first, so that the conversation is among the tabs when its turn starts.
        void takeSpoken(active, text, isUnheard)
      },
      stop: call => void hearStop(active, call),
      tell: notice => conversations.change(active, last => ({ ...last, notice })),
    })
  }, [active, bringBack])

  // Notices about a missing chief are out of date once there is one.
  // biome-ignore lint/correctness/useExhaustiveDependencies: once there is a chief
  useEffect(() => {
    // Clears the notice in every open conversation, not only in the active one, because each may
    // hold one about the missing chief.
    if (chief.isMissing !== false) return
    for (const { conversation } of all)
      conversations.change(conversation, last => ({ ...last, notice: null }))
  }, [chief.isMissing])

  // The transcript would hide the conversation and the log would make it inert, so both are closed
  // before it is opened.
  const openAndShow = (id: string) => {
    transcript.close()
    log.close()
    open(id)
  }

  // A waiting task has called the user to this window, and they look for its card. If they are writing, their
  // conversation stays.
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each time that it waits
  useEffect(() => {
    // A draft counts only if something is left after trimming: "  " lets the view switch to the
    // task's conversation, "Hi" keeps the user where they are.
    if (waitsIn && !drafts.get(active ?? '')?.trim()) openAndShow(waitsIn)
  }, [waitsIn])

  // Kaelo looks for a button on the task's card. If the user has closed the conversation with that card, it is opened
  // again.
  const bring = useLatest((controlId: string) => {
    // Compares with the open tabs, not the active one. If the card's conversation is open in
    // another tab, nothing is switched here.
    const isOpen = all.some(({ conversation }) => conversation === task?.conversation)
    if (task && !isOpen && controlId.startsWith('cuTask.')) openAndShow(task.conversation)
  })
  // The listener reads `bring.current` at each call. It is thus registered once and still sees the
  // present tabs and task.
  useEffect(() => onControlWanted(id => bring.current(id)), [bring])

  return (
    <div
      ref={chat}
      className={styles.chat}
      data-lying={lying || undefined}
      data-live={turns.length > 0 || (waitsIn !== null && waitsIn === active) || isMeetingDue || undefined}
    >
      {/* By itself, so that the chief reads the list of conversations and not also this one. */}
      <div className={styles.conversations} data-tvk-read-surface="conversations">
        <div className={`head-row ${styles.head}`}>
          <ChiefTabs
            tabs={all}
            active={active}
            titles={titles}
            onChoose={openAndShow}
            onClose={close}
            transcript={{
              ...transcript,
              // Stands after the spread, so it replaces the transcript's own `open`. The log has
              // to close first, or the transcript would appear inert.
              open() {
                log.close()
                transcript.open()
              },
            }}
          />
          <RegButton
            regId="chief.new-conversation"
            surface="chief"
            label="New conversation"
            title="New conversation"
            className="icon-button"
            onClick={() => {
              // As in openAndShow: the new conversation would otherwise start behind the
              // transcript or the log.
              transcript.close()
              log.close()
              return begin()
            }}
          >
            <Icon name="plus" size={16} />
          </RegButton>
          <span className={styles.push} />
          {chief.isMissing === false && <StartButton />}
          <RegButton
            regId="chief.conversations"
            surface="chief"
            label="All conversations"
            title="All conversations"
            className="icon-button"
            aria-expanded={log.isOpen}
            onClick={log.toggle}
          >
            <Icon name="list" size={16} />
          </RegButton>
        </div>
        {log.isOpen && (
          <ConversationLog
            activeSessionId={active}
            onOpen={openAndShow}
            onClose={log.close}
            onRenamed={readTitles}
            onDeleted={forget}
            C={C}
          />
        )}
      </div>
      {transcript.isOpen && (
        <div className={styles.talk} inert={log.isOpen}>
          <Transcript />
        </div>
      )}
      <div className={styles.talk} inert={log.isOpen} hidden={transcript.isOpen}>
        <ErrorLine>{error ?? chief.error}</ErrorLine>
        {chief.formerName && (
          <p className={`second ${styles.renamed}`}>
            {chief.formerName} is called Kaelo now. Nothing else has changed.
          </p>
        )}
        {chief.isMissing && <ChiefOffer onSetUp={chief.again} />}
        {chief.isMissing === false &&
          all.map(({ conversation }) => (
            <ChiefPanel key={conversation} conversation={conversation} isActive={conversation === active} />
          ))}
        <JoinCards />
        {notice && (
          <p className={`second ${styles.notice}`} role="alert">
            {notice}
            {chief.isMissing && ' Press “Set up Kaelo” above.'}
          </p>
        )}
        <UnsentSpeech />
      </div>
      {transcript.isOpen ? (
        <MeetingFoot />
      ) : (
        active && (
          <Composer
            conversation={active}
            field={field}
            openings={openings}
            isCovered={log.isUsers && !lying}
          />
        )
      )}
    </div>
  )
})
