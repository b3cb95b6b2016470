/*
 * Links the window to the meetings: what arrives under a 'meeting:' name is handed to the
 * controller, the records, the joins or the speech model. The running meeting isn't kept here but
 * asked for through `meetingPhase` and `snapshot`, and events reach it through `dispatchMeeting`.
 * A start makes the folder, then the record, then the recording, and undoes the folder if a later
 * step fails. The functions for one existing meeting take its id, look up its record anew and
 * mostly throw an `ExplainedError` if they can't go on, whereas `start` and `download` answer with
 * the failure.
 */
import { randomUUID } from 'node:crypto'
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { powerMonitor, shell } from 'electron'
import type {
  MeetingOptions,
  MeetingRow,
  MeetingStartFailure,
  ModelProgress,
  OkResult,
} from '../../../contract/index.ts'
import { ExplainedError, forUser } from '../../frame/errors/index.ts'
import { handle, handleOk, handleOr, onReport, push } from '../../frame/messages/index.ts'
import { showNotification } from '../../frame/notifications/index.ts'
import { getMeetingConfig, setMeetingConfig } from '../../frame/settings/index.ts'
import { oneLine, patiently, realPathInside, writeWhenRoom } from '../../frame/storage/index.ts'
import { clipLine, localMinute } from '../../frame/text/index.ts'
import { getMainWindow } from '../../frame/window/index.ts'
import { expectWork } from '../../frame/work/index.ts'
import { resolveProvider, runsInCloud } from '../../models/asking/index.ts'
import { forgetMeeting, settleMeeting } from '../../records/conversations/index.ts'
import { openPermissionSettings } from '../../records/governance/index.ts'
import { approveActionItems } from './actionItems.ts'
import { updateArmedJoinStatus } from './armedJoins.ts'
import { sendMorningBrief } from './brief.ts'
import { findCall, probeScreenPermission } from './call/index.ts'
import {
  beginMeeting,
  dispatchMeeting,
  hearSegment,
  hearSpeech,
  letCutIn,
  meetingPhase,
  snapshot,
  transcriptLines,
} from './controller.ts'
import { forgetSpeech, isAnySpeechLeft, tellUnshown, writeMinutes } from './endings.ts'
import { createMeetingFiles, type MeetingFiles, meetingsBaseDir, ownFolder } from './files.ts'
import { checkJoins, openCall, showJoinCards } from './joins.ts'
import { endWithWindow } from './lastWords.ts'
import { gapsIn, MINUTES_CALLER } from './minutes.ts'
import { followMoved } from './movedJoins.ts'
import { type Answer, answerQuestions } from './questions.ts'
import { createMeeting, deleteMeetingRow, getMeeting, listMeetings } from './records.ts'
import { DownloadEnded, deleteWhisperModel, downloadWhisperModel, localSttStatus } from './speechModel.ts'
import { isLive } from './state.ts'

/** `answer` is how Kaelo answers what it is asked in a meeting. */
export function registerMeetingIpc(answer: Answer): void {
  handle('meeting:start', start)
  // The answer doesn't wait for the minutes. `writeMinutes` tells of those later with
  // 'meeting:done'.
  handle('meeting:stop', () => {
    dispatchMeeting({ type: 'stop', at: Date.now(), reason: 'user' })
    return { ok: true }
  })
  handle('meeting:state', snapshot)
  handle('meeting:lines', transcriptLines)
  onReport('meeting:segment', segment => hearSegment(segment))
  // A question takes the same way as other speech, but the flag makes `hearSegment` announce it at
  // once and queue its end behind the segment, so that its text is there first.
  onReport('meeting:question', segment => hearSegment(segment, true))
  answerQuestions(answer, {
    learned: letCutIn,
    over: () => dispatchMeeting({ type: 'replyOver', at: Date.now() }),
  })
  onReport('meeting:hush', () => dispatchMeeting({ type: 'hushed', at: Date.now() }))
  onReport('meeting:microphone', isThere => dispatchMeeting({ type: 'microphone', at: Date.now(), isThere }))
  onReport('meeting:called', () => dispatchMeeting({ type: 'called', at: Date.now() }))
  onReport('meeting:speechStart', hearSpeech)
  onReport('meeting:speechEnd', () => dispatchMeeting({ type: 'speechEnd', at: Date.now() }))
  handleOr('meeting:getConfig', () => ({ replyMode: 'speak' }), getMeetingConfig)
  handle('meeting:setConfig', patch => {
    setMeetingConfig(patch)
    return getMeetingConfig()
  })
  handleOr('meeting:list', () => [], listMeetings)
  handle('meeting:gaps', gapsOf)
  handleOk('meeting:delete', deleteMeeting)
  handleOk('meeting:reveal', revealTranscript)
  handleOk('meeting:openMinutes', openMinutes)
  handleOk('meeting:writeMinutes', writeAnew)
  handleOk('meeting:approveActionItems', approveActionItems)
  onReport('meeting:settled', settleMeeting)
  onReport('meeting:chatReady', sessionId => {
    showJoinCards()
    // Meetings that ended while no chat was open are told now. The session is passed on, so
    // `tellUnshown` needn't ask which one is shown.
    writeWhenRoom('the ends of earlier meetings', () => tellUnshown(sessionId))
    void sendMorningBrief()
  })
  onReport('meeting:openCall', openCall)
  onReport('meeting:dismissJoin', id => {
    updateArmedJoinStatus(id, 'cancelled')
    void checkJoins()
  })
  // Asks with the same caller name as the minutes, so that the user is told of the provider chosen
  // for them. Without a provider, the answer is empty instead of an object.
  handle('meeting:minutesWriter', async () => {
    const writer = resolveProvider('text', { caller: MINUTES_CALLER, agent: null })
    return writer && { name: writer.config.name, isLocal: !(await runsInCloud(writer.adapter, writer.model)) }
  })
  handle('meeting:findCall', findCall)
  handle('meeting:probeScreenPermission', probeScreenPermission)
  handleOk('meeting:openScreenSettings', () => openPermissionSettings('screen'))
  handle('meeting:modelStatus', localSttStatus)
  handleOk('meeting:modelDownload', download)
  handle('meeting:modelDelete', async (): Promise<{ ok: true }> => {
    // The phase alone isn't enough: after a recording has ended, its last segments may still be
    // waiting to be transcribed, and they need the model.
    if (isLive(meetingPhase()) || isAnySpeechLeft()) throw new ExplainedError(MODEL_IN_USE)
    await deleteWhisperModel()
    return { ok: true }
  })
  // An interval first fires after its time has passed, so the first look is made here. `unref`
  // keeps the timer from holding the process open.
  void lookAfterJoins()
  setInterval(lookAfterJoins, JOIN_SCHEDULER_TICK_MS).unref()
  endWithWindow()
  powerMonitor.on('resume', () => {
    if (!isLive(meetingPhase())) return
    push(getMainWindow(), 'meeting:woken')
    // The window may lie behind others.
    showNotification({
      title: `“${clipLine(snapshot().title, 80)}” is still being recorded`,
      body: 'The computer was asleep. Is the meeting over?',
    })
  })
}

const JOIN_SCHEDULER_TICK_MS = 30_000

async function lookAfterJoins(): Promise<void> {
  // Moved meetings come first, so that `checkJoins` sees their new times. A failure here is only
  // logged, as the joins must be checked all the same.
  await followMoved().catch(error => console.error('[Meeting] moved meetings could not be followed:', error))
  await checkJoins()
}

const MODEL_IN_USE =
  'The speech model is needed until all that was said is written down. Remove it afterwards.'

/**
 * `error` is a code for the window. `reason` is added by `refused` if something was thrown; the
 * two refusals that `start` checks for beforehand have none.
 */
type Refusal = { readonly ok: false; readonly error: MeetingStartFailure; readonly reason?: string }

/** This must not wait for anything: a second meeting could begin in the meantime. */
function start({
  title = '',
  mode,
  appId,
  joinId,
  withOthers = false,
  mayLeave = false,
}: MeetingOptions): { ok: true } | Refusal {
  if (!localSttStatus().ready) return { ok: false, error: 'LOCAL_STT_NOT_INSTALLED' }
  if (isLive(meetingPhase())) return { ok: false, error: 'MEETING_ALREADY_LIVE' }
  const now = new Date()
  // A title of nothing but spaces counts as none, and the meeting is then named after its local
  // time.
  const name = oneLine(title).trim() || `Meeting ${localMinute(now)}`
  let files: MeetingFiles
  try {
    expectWork()
    files = createMeetingFiles(now, name)
  } catch (error) {
    return refused('MEETING_FILES_FAILED', error)
  }
  const { dir, transcriptPath } = files
  const startedAt = now.toISOString()
  try {
    const id = randomUUID()
    const row = createMeeting({ id, title: name, startedAt, transcriptPath, mode, appId })
    // Consent is turned round here: `mayLeave` is false unless given, so `staysLocal` is true by
    // default.
    beginMeeting(row, withOthers, !mayLeave)
  } catch (error) {
    // Without a record, `deleteMeeting` could never find this folder, so it goes at once. It was
    // made just now for this meeting alone.
    patiently(() => rmSync(dir, { recursive: true, force: true }))
    return refused('MEETING_ROW_FAILED', error)
  }
  try {
    if (joinId) updateArmedJoinStatus(joinId, 'joined')
  } catch (error) {
    // It is recorded all the same. Only its card stays.
    console.error('[Meeting] its card could not be marked:', error)
  }
  void checkJoins()
  return { ok: true }
}

const refused = (error: MeetingStartFailure, cause: unknown): Refusal => ({
  ok: false,
  error,
  reason: forUser(cause, 'meeting: start'),
})

function existing(id: string): MeetingRow {
  const meeting = getMeeting(id)
  if (!meeting) throw new ExplainedError('NOT_FOUND')
  return meeting
}

/** The record goes last: without it, nobody could delete the files any more. */
function deleteMeeting(id: string): void {
  if (snapshot().meetingId === id) throw new ExplainedError('MEETING_LIVE')
  // What follows removes a folder with everything in it, so the path from the record has to pass
  // `ownFolder` first. A refusal comes before anything is dropped.
  const folder = ownFolder(existing(id).transcriptPath)
  if (!folder) throw new ExplainedError('PATH_OUTSIDE_MEETINGS_DIR')
  // Drops the waiting speech and cancels the minutes if they are being written. `write` then finds
  // no record and tells nobody of an end.
  forgetSpeech(id)
  patiently(() => rmSync(folder, { recursive: true, force: true }))
  forgetMeeting(id)
  deleteMeetingRow(id)
}

/**
 * Null stands for an unknown meeting as well as for a transcript that is gone; unlike its
 * neighbours, this doesn't throw.
 */
function gapsOf(id: string): string | null {
  const { transcriptPath } = getMeeting(id) ?? {}
  return transcriptPath && existsSync(transcriptPath) ? gapsIn(readFileSync(transcriptPath, 'utf8')) : null
}

function revealTranscript(id: string): void {
  const { transcriptPath } = existing(id)
  // Electron's `showItemInFolder` gives no result, so a missing file has to be noticed before.
  if (!existsSync(transcriptPath)) {
    throw new ExplainedError(TRANSCRIPT_GONE)
  }
  shell.showItemInFolder(transcriptPath)
}

const TRANSCRIPT_GONE = 'The transcript isn’t there any more. Somebody has moved or deleted it.'

const MINUTES_GONE =
  'The minutes aren’t in the meeting’s folder any more. Somebody has moved or deleted them.'

async function openMinutes(id: string): Promise<void> {
  const { minutesPath } = existing(id)
  if (!minutesPath) throw new ExplainedError('NO_MINUTES')
  // A backup can come from somebody else, and could name a program here.
  const path = minutesPath.endsWith('.md') && realPathInside(meetingsBaseDir(), minutesPath)
  if (!path) throw new ExplainedError(MINUTES_GONE)
  // `openPath` doesn't reject if it fails. It resolves to a message, which is empty on success.
  const failure = await shell.openPath(path)
  if (failure) throw new ExplainedError(`The minutes could not be opened: ${failure}`)
}

const STILL_RECORDED = 'This meeting is still being recorded. Stop that first.'

/** Writes the minutes again, and answers once that is done. */
async function writeAnew(id: string, mayLeave = false): Promise<void> {
  const { transcriptPath } = existing(id)
  // Both conditions count: another meeting may be live meanwhile, and this one may still be the
  // current one after its recording has ended.
  if (snapshot().meetingId === id && isLive(meetingPhase())) throw new ExplainedError(STILL_RECORDED)
  if (!existsSync(transcriptPath)) throw new ExplainedError(TRANSCRIPT_GONE)
  // No scribe is passed, so the transcript is read from its file, and `draft` makes do with what
  // stands there, even if some speech isn't transcribed yet.
  const end = await writeMinutes(id, { staysLocal: !mayLeave })
  // A failed draft comes back as a status and is thrown here for the window. Null, for a meeting
  // deleted meanwhile, passes quietly.
  if (end?.status === 'error') throw new ExplainedError(end.error ?? '')
}

/** A download reports thousands of pieces, and nobody can read that fast. */
const PROGRESS_MS = 250

async function download(): Promise<OkResult> {
  const tell = (progress: ModelProgress) => push(getMainWindow(), 'meeting:modelProgress', progress)
  let told = 0
  try {
    await downloadWhisperModel(progress => {
      // With pieces at 0, 100 and 260 ms, the first and the third are told: 100 is less than 250
      // after the last one told, 260 isn't. `told` starts at 0, so the first piece gets through.
      if (Date.now() - told < PROGRESS_MS) return
      told = Date.now()
      tell(progress)
    })
    // The end is told outside the limit above, so it can't be swallowed by a piece told just
    // before.
    tell({ done: true, ok: true, error: null })
    return { ok: true }
  } catch (failure) {
    // `DownloadEnded` brings its own sentence for the user. Other failures are put into words by
    // `forUser`.
    const error =
      failure instanceof DownloadEnded ? failure.sentence : forUser(failure, 'meeting: speech model')
    tell({ done: true, ok: false, error })
    return { ok: false, error }
  }
}
