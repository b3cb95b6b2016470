/*
 * Asks for consent before a meeting is recorded, and starts the recording once the user agrees.
 * The dialog can be opened by `StartButton` or, for a meeting of the calendar, by `askToRecord`;
 * both set the same module-level values, which outlive the dialog. `Terms` gathers what is heard,
 * sent and answered from several requests, and lets the user agree only when the speech model is
 * ready and the others are known. A successful start clears the title and closes the dialog, while
 * a failed one leaves it open with the error.
 */
import { useEffect } from 'react'
import type { JoinCard, OkResult } from '../../../../contract/index.ts'
import {
  ErrorLine,
  Icon,
  isFailure,
  RegButton,
  RegField,
  useAction,
  useRequest,
  WAKE_PHRASE,
} from '../../../shared/index.ts'
import { createValue } from '../../lib/value.ts'
import { Modal } from '../layers/Modal.tsx'
import { providerName } from '../voice/providerName.ts'
import { hasPhrase } from '../voice/wakeWord.ts'
import styles from './MeetingStart.module.css'
import { giveUpStart, isRecorded, meeting, startMeeting } from './meeting.ts'
import { HeardTerms, meetingOptionsFor, PlaceChoice, place, placeOfMeeting, useOthers } from './Place.tsx'
import { ModelMissing, ModelThere, useSpeechModel } from './SpeechModel.tsx'

/** The title that the meeting will get, until it begins. */
const title = createValue('')
/**
 * Whether the dialog is open. It lives outside the components so that `askToRecord` can open it
 * from a card.
 */
const isAsked = createValue(false)
/** The calendar's meeting for which the dialog was opened, if it was. */
let joined: JoinCard | null = null

/**
 * Used for cancelling and after a successful start. A title and place that came from the calendar
 * are cleared, or they would turn up in the next meeting. What the user typed for a meeting of
 * their own stays for the next opening.
 */
function close(): void {
  isAsked.set(false)
  if (joined) {
    title.set('')
    place.set('here')
  }
  joined = null
}

/** Opens the dialog for a meeting of the calendar. The user has to agree before it is recorded. */
export function askToRecord(card: JoinCard): void {
  // Everything is filled in before `isAsked` opens the dialog. This overwrites a title that the
  // user had begun for another meeting.
  joined = card
  title.set(card.title)
  place.set(placeOfMeeting(card))
  isAsked.set(true)
}

/** Opens the dialog. Nothing is recorded before the user has agreed to its terms. */
export function StartButton() {
  const { phase } = meeting.useValue()
  return (
    <RegButton
      regId="chief.meeting-start"
      surface="chief"
      label="Record a meeting"
      title="Record a meeting"
      className="icon-button"
      disabled={isRecorded(phase)}
      onClick={() => isAsked.set(true)}
    >
      <Icon name="camera" size={16} />
    </RegButton>
  )
}

export function MeetingStart() {
  // Another meeting's `processing` phase adds a note below the terms but doesn't hide them.
  const { phase } = meeting.useValue()
  return (
    <Modal
      open={isAsked.useValue()}
      label="Record a meeting"
      layer="dialog"
      width={480}
      opener="chief.meeting-start"
      keepsTexts
      onPressBeside={close}
      onClose={close}
    >
      <div className={styles.start}>
        <h2 className={styles.title}>Record a meeting</h2>
        <Terms />
        {phase === 'processing' && <OtherMeeting />}
      </div>
    </Modal>
  )
}

function Terms() {
  const writer = useRequest(() => window.tavik.meeting.minutesWriter())
  const speaker = useRequest(whoSpeaks)
  const phrase = useRequest(hasPhrase)
  const model = useSpeechModel()
  const others = useOthers(title.useValue())
  const start = useAction(async (): Promise<OkResult> => {
    // True only when the writer is known and isn't local. While the request runs, or if it failed
    // or found no writer, the comparison gives false, so the text has no leave to go out.
    const mayLeave = writer.value?.isLocal === false
    // Worked out at the press, not when the terms were drawn. If there are no options by now,
    // nothing starts and `CHANGED` asks the user to read the terms again.
    const options = await meetingOptionsFor(others, title.get().trim())
    return options
      ? startMeeting({ ...options, joinId: joined?.joinId, mayLeave })
      : { ok: false, error: CHANGED }
  })
  const agree = async () => {
    const answer = await start.run()
    // Returns before anything is cleared, so the title and the place are still there for another
    // try.
    if (isFailure(answer)) return answer
    // Needed besides `close`, which clears the title only for a meeting of the calendar.
    title.set('')
    close()
  }
  useEffect(() => {
    // Loads the detector for speech now, or the first words would be over before it is ready.
    void import('../voice/detector.ts').then(({ loadDetector }) => loadDetector())
    // Returned, not called: React runs it as the cleanup when `Terms` is removed. The empty list
    // of dependencies keeps it from running at each redraw.
    return giveUpStart
  }, [])

  // `start.underWay` blocks a second press while the microphone opens. Others that are still
  // undefined block it too, since the terms above would be incomplete.
  const mayStart = model.status?.ready === true && !start.underWay && others.value !== undefined
  return (
    <>
      <RegField
        regId="chief.meeting-title"
        surface="chief"
        className="field"
        placeholder="What is it about? The minutes can say it, too"
        aria-label="Title of the meeting"
        data-first-focus
        dir="auto"
        maxLength={200}
        value={title.useValue()}
        onChange={event => title.set(event.target.value)}
      />
      <PlaceChoice />
      <dl className={styles.terms}>
        <HeardTerms others={others.value} />
        <dt className="caption">Keeps</dt>
        <dd>The text, on this computer. The sound isn’t kept.</dd>
        <dt className="caption">Sends</dt>
        <dd>
          {writer.error ??
            speaker.error ??
            (writer.underWay || speaker.underWay ? '…' : sent(writer.value, speaker.value))}
        </dd>
        <dt className="caption">Answers</dt>
        <dd>{phrase.underWay ? '…' : phrase.value ? `When you say “${WAKE_PHRASE}”` : NO_PHRASE}</dd>
      </dl>
      <ModelMissing {...model} />
      <div className={styles.answers}>
        <RegButton
          regId="chief.meeting-consent"
          surface="chief"
          className={`button ${mayStart ? 'primary' : ''}`}
          disabled={!mayStart}
          onClick={agree}
        >
          {start.underWay ? 'Opening the microphone …' : 'Everyone agrees: record'}
        </RegButton>
        <RegButton regId="chief.meeting-cancel" surface="chief" className="button" onClick={close}>
          Cancel
        </RegButton>
      </div>
      <ErrorLine>{others.error ?? start.error}</ErrorLine>
      <ModelThere {...model} />
    </>
  )
}

const NO_PHRASE = `When you press “Ask Kaelo”. The files that hear “${WAKE_PHRASE}” are missing: “npm run build” brings them back.`
const CHANGED = 'What can be recorded has just changed. Read it above, then press again.'

/** The name of the service that speaks Kaelo’s answers; null if none does. */
async function whoSpeaks(): Promise<string | null> {
  const { voiceEnabled, voiceProviderId } = await window.tavik.voice.getConfig()
  const { replyMode } = await window.tavik.meeting.getConfig()
  // All three have to hold: the voice is on, a provider is chosen and replies are to be spoken.
  // Otherwise null, and the terms name no speaker.
  return voiceEnabled && voiceProviderId && replyMode === 'speak' ? providerName(voiceProviderId) : null
}

function sent(
  writer: { readonly name: string; readonly isLocal: boolean } | null | undefined,
  speaker: string | null | undefined,
): string {
  if (!writer) return 'Nothing. No model provider is connected, so there will be no minutes.'
  const answers = speaker ? `Kaelo’s answers to ${speaker}, which speaks them` : null
  if (!writer.isLocal) {
    // `filter(Boolean)` drops the missing part when nobody speaks, so no stray “. ” is left at the
    // end.
    return [`The text to ${writer.name}, for the minutes`, answers].filter(Boolean).join('. ')
  }
  // With a local writer, only the spoken answers can go out. Without a speaker the text begins
  // “Nothing.”, and with one “Only Kaelo’s answers to …”; both then name the writer.
  return `${answers ? `Only ${answers}` : 'Nothing'}. ${writer.name} writes the minutes on this computer.`
}

/** Says what keeps a new meeting from beginning. Work that is only left to do for the last one doesn't. */
function OtherMeeting() {
  // While speech is still being written down, only a note appears. The button to give up comes
  // with the next step, the minutes, and cancels by the meeting's id.
  const { meetingId, title: name, isSpeechLeft } = meeting.useValue()
  if (isSpeechLeft) {
    return (
      <div className={styles.other}>
        <p>What was said in “{name}” is still being written down.</p>
      </div>
    )
  }
  return (
    <div className={styles.other}>
      <p>Minutes of “{name}” are still being written.</p>
      <RegButton
        regId="chief.meeting-give-up"
        surface="chief"
        className="button destructive"
        onClick={() => window.tavik.ai.cancel(meetingId ?? '')}
      >
        Give them up
      </RegButton>
    </div>
  )
}
