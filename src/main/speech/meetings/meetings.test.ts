import { vendors } from '../../../../test/outside.ts'
import '../../frame/storage/testing.ts'

import fs, { existsSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { app } from 'electron'
import { beforeEach, expect, test, vi } from 'vitest'
import { report, request } from '../../../../test/request.ts'
import { installTranscriber, speech } from '../../../../test/transcriber/index.ts'
import type { Pushes } from '../../../contract/index.ts'
import { answerInMeeting } from '../../chief/answering/index.ts'
import { db, writeWaiting } from '../../frame/storage/index.ts'
import { localMinute } from '../../frame/text/index.ts'
import { setMainWindow } from '../../frame/window/index.ts'
import { setProviders } from '../../models/asking/testing.ts'
import { createAgent } from '../../records/agents/index.ts'
import { getTask, listTasks, ownWordsIn } from '../../records/tasks/index.ts'
import { createMeetingFiles } from './files.ts'
import { endInterruptedMeetings, registerMeetingIpc } from './index.ts'
import { gapsIn } from './minutes.ts'
import { createMeeting, forgetUnshown, listUnshown, updateMeeting } from './records.ts'
import { whisperModelDir } from './speechModel.ts'
import { MARKS } from './transcriptMarks.ts'

const notices: string[] = []
vi.mock(import('../../frame/notifications/index.ts'), async original => ({
  ...(await original()),
  showNotification: ({ title }) => void notices.push(title),
}))

process.env.TMPDIR = app.getPath('home')

const { ollama, openai } = vendors
Object.assign(process, { resourcesPath: join(app.getPath('home'), 'resources') })
const { behave } = installTranscriber(process.resourcesPath, app.getPath('userData'))
registerMeetingIpc(answerInMeeting)

/** What the main window has been told. */
let told: [channel: keyof Pushes, payload: unknown][] = []
const isDestroyed = () => false
const send = (...push: (typeof told)[number]) => void told.push(push)
setMainWindow({ isDestroyed, webContents: { isDestroyed, send } } as never)
const announced = () =>
  told.flatMap(([channel, payload]) => (channel === 'meeting:announce' ? [payload] : []))

beforeEach(() => {
  told = []
  behave({})
  ollama.always('- Said.')
  setProviders({ vendor: 'ollama', baseUrl: ollama.baseUrl })
  ollama.asked.length = 0
})

const PATIENT = { timeout: 30_000 }

const begin = async (title = 'Plan') =>
  expect(await request('meeting:start', { title })).toEqual({ ok: true })

const say = (text: string, startOffsetMs = 1000, ms = 2000) =>
  report('meeting:segment', { wavB64: speech(text, ms), startOffsetMs, endOffsetMs: startOffsetMs + ms })

const lines = async () => (await request('meeting:lines')).map(({ line }) => line)

/** How the meeting has ended, with its files. */
async function over() {
  await vi.waitFor(
    async () => expect(await request('meeting:state')).toMatchObject({ phase: 'idle' }),
    PATIENT,
  )
  const [meeting] = await request('meeting:list')
  const [done] = listUnshown()
  if (!meeting || !done) throw new Error('There is no meeting.')
  forgetUnshown(meeting.id)
  const read = (path: string | null) => (path ? readFileSync(path, 'utf8') : null)
  return { meeting, done, transcript: read(meeting.transcriptPath), minutes: read(meeting.minutesPath) }
}

async function stop() {
  await request('meeting:stop')
  return over()
}

function dayOf({ startedAt }: { readonly startedAt: string }): string {
  const begun = new Date(startedAt)
  return `${begun.toLocaleDateString('en', { weekday: 'long' })}, ${localMinute(begun).slice(0, 10)}`
}

test('what is said becomes a transcript, minutes, and work for agents', async () => {
  const ada = createAgent({ workspaceId: 'ws-default', name: 'Ada', icon: '', color: '' })
  ollama.next(`## Summary

- We move in May.

\`\`\`json
{"actionItems":[{"what":" Write to the landlord ","who":"ada","when":"Friday"},{"what":""}],"suggestedTitle":"The move"}
\`\`\``)
  await begin(' Plan ')
  expect(await request('meeting:start', {})).toEqual({ ok: false, error: 'MEETING_ALREADY_LIVE' })
  say('We move in May.', 1000)
  say('Ada writes a letter.', 62_000)
  vi.stubEnv('TZ', 'Pacific/Kiritimati')
  const { meeting, done, transcript, minutes } = await stop()
  // Here it is mostly another day than in Greenwich.
  expect(JSON.stringify(ollama.asked)).toContain(`begun on ${dayOf(meeting)} `)
  expect(JSON.stringify(ollama.asked)).not.toContain(meeting.startedAt)
  vi.unstubAllEnvs()

  expect(transcript).toMatch(
    /^# Plan\n\nStarted .*\n\n\[00:00:01\] We move in May.\n\[00:01:02\] Ada writes a letter.\n$/,
  )
  expect(minutes).toBe('## Summary\n\n- We move in May.')
  expect(meeting).toMatchObject({ title: 'The move', status: 'done', endedAt: expect.any(String) })
  const item = { what: 'Write to the landlord', who: 'ada', when: 'Friday', suggestedAgentId: ada.id }
  expect(done).toMatchObject({
    summaryLine: 'Meeting "The move" — minutes and action items are ready.',
    actionItems: [item],
  })

  const approved = { what: item.what, when: item.when, agentId: ada.id }
  const answer = await request('meeting:approveActionItems', meeting.id, [approved])
  // The day tells the agent which Friday, however late this is approved.
  const text = `Write to the landlord — due Friday (from meeting "The move" on ${dayOf(meeting)})`
  expect(answer).toEqual({ ok: true, created: [{ taskId: expect.any(String), text, agentName: 'Ada' }] })
  // Whoever has invited the user chose the title.
  expect(ownWordsIn(text)).not.toContain('The move')
  const [task] = answer.ok ? answer.created : []
  await vi.waitFor(() => expect(getTask(task?.taskId ?? '')).toMatchObject({ status: 'done' }), PATIENT)

  // Without a provider, nothing would begin: the user hears why, and can choose again.
  setProviders()
  const before = listTasks('ws-default').length
  expect(await request('meeting:approveActionItems', meeting.id, [approved])).toMatchObject({
    ok: false,
    error: expect.stringContaining('provider'),
  })
  expect(listTasks('ws-default')).toHaveLength(before)

  expect(await request('meeting:delete', meeting.id)).toEqual({ ok: true })
  expect(existsSync(meeting.transcriptPath)).toBe(false)
})

test('what waits for the transcriber is written down in its order, and what nobody said is not', async () => {
  await begin()
  say('One', 0)
  say('two', 1000, 300)
  say('three', 2000, 28_000)
  say('[BLANK_AUDIO]', 3000, 30_000)
  say('Yes', 4000, 300)
  report('meeting:segment', { wavB64: btoa('no sound'), startOffsetMs: 5000, endOffsetMs: 0 })
  say('four', 6000)
  const { meeting, transcript } = await stop()
  expect(transcript?.split('\n').slice(4, -1)).toEqual([
    '[00:00:00] One',
    '[00:00:01] two three',
    '[00:00:04] Yes',
    '[00:00:05] [inaudible — STT error]',
    '[00:00:06] four',
  ])
  expect(await request('meeting:gaps', meeting.id)).toBe(
    'What was said at 00:00:05 could not be written down.',
  )
  expect(announced()).toEqual([
    {
      reason: expect.stringMatching(
        /^transcription-failed: The speech program failed: failed to read audio file/,
      ),
    },
  ])
  expect(readdirSync(tmpdir(), { recursive: true }).filter(name => `${name}`.includes('tvk-'))).toEqual([])
})

test.each([{}, { mode: 'virtual' }] as const)(
  'a meeting %j in which nothing was understood has empty minutes, and says so',
  async options => {
    behave({ status: 10 })
    expect(await request('meeting:start', { title: 'Plan', ...options })).toEqual({ ok: true })
    say('One')
    const { done, minutes } = await stop()
    expect(minutes).toContain('No speech was transcribed for "Plan"')
    expect(done).toMatchObject({
      status: 'done',
      summaryLine: expect.stringContaining('no speech was transcribed'),
    })
    expect(ollama.asked).toEqual([])
  },
)

test('where the others in a call aren’t recorded, transcript and minutes say whose words there are', async () => {
  await request('meeting:start', { mode: 'virtual', appId: 'meet' })
  say('Two hundred.')
  const { transcript } = await stop()
  expect(transcript).toMatch(/00:00:00\] \[meeting audio lost — your side only\]\n.*\] \[You\] Two hundred/)
  const asked = JSON.stringify(ollama.asked.at(-1)?.body)
  expect(asked).toContain('is a guess, read off the call')
  expect(asked).toMatch(/From 00:00:00 on.*\[You\].{2,4} can be anybody/)
})

test('after three hours a meeting ends by itself, and its last words are in the minutes', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  await begin()
  vi.advanceTimersByTime(3 * 3_600_000)
  vi.useRealTimers()
  expect(announced()).toEqual([{ reason: 'meeting-cap-warning' }])
  expect(told.map(([channel]) => channel)).toContain('meeting:captureStop')
  say('So it is agreed.')
  const { meeting, transcript } = await over()
  expect(notices).toEqual(['The recording ends in 15 minutes'])
  expect(await request('meeting:gaps', meeting.id)).toMatch(/^The recording ended by itself at 0/)
  expect(transcript).toMatch(/15 minutes to the 3h limit.*stopped — 3h limit.*So it is agreed/s)
  expect(JSON.stringify(ollama.asked.at(-1)?.body)).toContain('So it is agreed')
})

test('a model that holds little still knows in the minutes what was agreed at the beginning', async () => {
  ollama.offer({ id: 'small', context: 4096 })
  // Repeats the important lines of what it was given, as far as it can hold that.
  ollama.always(({ body }) => {
    const held = JSON.stringify(body.messages).slice(-4096 * 3.5)
    return [...new Set(held.match(/- AGREED \d+/g))].join('\n')
  })
  await begin()
  const [{ transcriptPath } = { transcriptPath: '' }] = await request('meeting:list')
  const talk = Array.from({ length: 2000 }, (_, index) => {
    const words =
      index % 500 === 0 ? `- AGREED ${index}` : 'And so we talk and talk, and nothing comes of it.'
    return `[00:${String(Math.floor(index / 60)).padStart(2, '0')}:00] ${words}\n`
  })
  writeFileSync(transcriptPath, talk.join(''))
  const { minutes } = await stop()
  expect(minutes).toBe('- AGREED 0\n- AGREED 500\n- AGREED 1000\n- AGREED 1500')
  ollama.offer('llama3.2:latest')
})

test('minutes that fail or are given up say why, and the next meeting can begin', async () => {
  ollama.next({ text: 'The model is gone', status: 403 })
  await begin()
  say('One')
  const failed = await stop()
  expect(failed.meeting).toMatchObject({ status: 'error', minutesPath: null })
  expect(failed.done).toMatchObject({ status: 'error', error: expect.stringContaining('The model is gone') })

  ollama.asked.length = 0
  ollama.next({ ending: 'silence' })
  await begin()
  say('Two')
  await request('meeting:stop')
  await vi.waitFor(() => expect(ollama.asked.at(-1)?.path).toBe('/api/chat'), PATIENT)
  const { meetingId } = await request('meeting:state')
  expect(await request('meeting:delete', meetingId ?? '')).toEqual({ ok: false, error: 'MEETING_LIVE' })
  const { cancelTask } = await import('../../frame/work/index.ts')
  cancelTask(meetingId ?? '')
  const { done, transcript } = await over()
  expect(done).toMatchObject({ error: 'You ended them before they were written.' })
  expect(transcript).toContain('Two')
})

const replace = (change: Partial<typeof fs>) => {
  Object.assign(fs, change)
  syncBuiltinESMExports()
}
const noRoom = () => Object.assign(new Error('ENOSPC'), { code: 'ENOSPC' })

test('on a full disk, what was understood is kept until there is room', async () => {
  const { appendFileSync, writeFileSync: write } = fs
  await begin()
  replace({
    appendFileSync(path, data) {
      appendFileSync(path, String(data).slice(0, 5))
      throw noRoom()
    },
  })
  try {
    say('One', 0)
    await vi.waitFor(async () => expect(await lines()).toEqual(['One']), PATIENT)
    expect(announced()).toEqual([{ reason: expect.stringMatching(/^transcript-unsaved: The disk is full/) }])
  } finally {
    replace({ appendFileSync })
  }
  say('Two', 1000)
  await vi.waitFor(() => expect(announced().at(-1)).toEqual({ reason: 'transcript-saved' }), PATIENT)

  ollama.next('- Two things.')
  replace({
    writeFileSync(path, ...rest) {
      if (String(path).endsWith('.new')) throw noRoom()
      write(path, ...rest)
    },
  })
  try {
    const { done, transcript, minutes } = await stop()
    expect(transcript).toMatch(/\n\n\[00:00:00\] One\n\[00:00:01\] Two\n$/)
    expect({ ...done, minutes }).toMatchObject({ status: 'done', minutesPath: null, minutes: null })
  } finally {
    replace({ writeFileSync: write })
  }
  writeWaiting()
  const { minutes, done } = await over()
  expect([minutes, done]).toEqual([
    '- Two things.',
    expect.objectContaining({ summaryLine: 'Meeting "Plan" — the minutes are ready.' }),
  ])
})

test('what a transcript lacks is named', () => {
  const line = (at: string, text: string) => `[00:${at}:00] ${text}\n`
  const lost = (at: string) => line(at, `[You] ${MARKS.inaudible}`)
  const spoken = line('05', '[You] Yes.')
  const gone = [line('10', MARKS.deaf), line('12', MARKS.hears), spoken, line('20', MARKS.deaf)].join('')
  const call = line('09', MARKS.callLost)
  const transcript = `# Plan\n\n${lost('01')}${lost('02')}${lost('03')}${spoken}${lost('07')}${call}${gone}`
  expect(gapsIn(transcript)).toBe(
    'What was said at 00:01:00–00:03:00, 00:07:00 could not be written down. There was no microphone at 00:10:00–00:12:00, 00:20:00. From 00:09:00 on, only your microphone was recorded.',
  )
  expect(gapsIn(`# Plan\n\n${spoken}`)).toBeNull()
})

test('what a crash has interrupted ended when its transcript was last written to', async () => {
  const start = new Date(Date.now() - 3_600_000)
  const files = [1, 2].map(() => createMeetingFiles(start, 'Große Pläne'))
  expect(files.map(({ dir }) => dir.replace(/.*\d{4}-/, ''))).toEqual(['gro-e-pl-ne', 'gro-e-pl-ne-2'])
  const transcriptPath = files[0]?.transcriptPath ?? ''
  createMeeting({ id: 'old', title: 'Große Pläne', startedAt: start.toISOString(), transcriptPath })
  // The crash has interrupted the first run; the second piece was said in a meeting that is deleted.
  const sound = (name: string, meetingId: string) => {
    const label = { meetingId, transcriptPath: '', voice: { lane: 'you' }, startOffsetMs: 62_000, ms: 2000 }
    const wav = Buffer.from(speech('Still there.'), 'base64')
    writeFileSync(
      join(whisperModelDir(), name),
      Buffer.concat([Buffer.from(`${JSON.stringify(label)}\n`), wav]),
    )
  }
  sound('tvk-meeting-seg-1', 'old')
  sound('tvk-meeting-seg-2', 'gone')
  const others = join(tmpdir(), 'tvk-meeting-seg-3.wav')
  for (const path of [join(tmpdir(), 'tvk-meeting-seg-1.wav'), others]) writeFileSync(path, '')
  endInterruptedMeetings()
  const old = (await request('meeting:list')).find(({ id }) => id === 'old')
  expect(old?.status).toBe('aborted')
  expect(listUnshown()).toMatchObject([{ meetingId: 'old', status: 'aborted' }])
  expect(Math.abs(Date.parse(old?.endedAt ?? '') - Date.now())).toBeLessThan(60_000)

  expect(await request('meeting:writeMinutes', 'old')).toEqual({ ok: true })
  expect(readFileSync(transcriptPath, 'utf8')).toMatch(/\n\[00:01:02\] Still there.\n$/)
  expect(JSON.stringify(ollama.asked.at(-1)?.body)).toContain('Still there.')
  forgetUnshown('old')
  const sounds = readdirSync(tmpdir(), { recursive: true }).filter(name => `${name}`.includes('tvk-'))
  expect(sounds).toEqual(['tvk-meeting-seg-3.wav'])
  rmSync(others)
})

test('without the speech program or the workspace’s drive, what was said waits for both', async () => {
  await begin()
  say('One', 0)
  await vi.waitFor(async () => expect(await lines()).toEqual(['One']), PATIENT)
  const program = join(process.resourcesPath, 'whisper-cli')
  renameSync(program, `${program}.taken`)
  say('Two', 2000)
  const { meeting, done, transcript } = await stop()
  renameSync(`${program}.taken`, program)
  expect(announced()[0]).toEqual({
    reason: expect.stringMatching(/^transcription-failed: The speech program.*is missing.*is kept/),
  })
  expect(transcript).toMatch(/\n\n\[00:00:00\] One\n$/)
  expect(done).toMatchObject({ status: 'error', error: expect.stringContaining('start DuvevOV again') })

  const folder = join(meeting.transcriptPath, '../..')
  renameSync(folder, `${folder}.away`)
  endInterruptedMeetings()
  renameSync(`${folder}.away`, folder)
  endInterruptedMeetings()
  expect(await request('meeting:writeMinutes', meeting.id)).toEqual({ ok: true })
  expect((await over()).transcript).toMatch(/One\n\[00:00:02\] Two\n$/)
})

test('a meeting whose card can’t be marked is recorded all the same', async () => {
  db.exec('ALTER TABLE armed_joins RENAME TO elsewhere')
  try {
    expect(await request('meeting:start', { joinId: 'card' })).toEqual({ ok: true })
    say('One')
    expect((await stop()).transcript).toContain('One')
  } finally {
    db.exec('ALTER TABLE elsewhere RENAME TO armed_joins')
  }
})

test('a model that refuses has written no minutes, and is asked again', async () => {
  ollama.next('I can’t help with recordings of people.')
  await begin()
  say('One')
  const { meeting, done, minutes } = await stop()
  expect({ ...done, minutes }).toMatchObject({
    status: 'error',
    error: expect.stringContaining('I can’t help with recordings of people.'),
    minutes: null,
  })
  const answer = join(meeting.transcriptPath, '../answer.md')
  expect(readFileSync(answer, 'utf8')).toBe('I can’t help with recordings of people.')

  ollama.next({ text: 'Gone', status: 403 })
  expect(await request('meeting:writeMinutes', meeting.id)).toMatchObject({ ok: false })
  expect(await request('meeting:writeMinutes', meeting.id)).toEqual({ ok: true })
  expect((await over()).minutes).toBe('- Said.')
})

const openAI = { vendor: 'openai', baseUrl: openai.baseUrl } as const

test('what was to stay on this computer leaves it only once its user has a vendor write the minutes', async () => {
  openai.asked.length = 0
  openai.always('- Said.')
  await begin()
  say('We dismiss Bob.')
  setProviders({ vendor: 'ollama', enabled: false }, openAI)
  const { meeting, done } = await stop()
  expect(done).toMatchObject({ status: 'error', error: expect.stringContaining('to stay on this computer') })
  // The button still named nobody when it was pressed.
  expect(await request('meeting:writeMinutes', meeting.id)).toMatchObject({ ok: false })
  expect(openai.asked).toEqual([])

  expect(await request('meeting:writeMinutes', meeting.id, true)).toEqual({ ok: true })
  expect((await over()).minutes).toBe('- Said.')
})

test('a model on this computer comes before a vendor’s, unless that was to get the text', async () => {
  openai.asked.length = 0
  openai.always('- Said by a vendor.')
  for (const mayLeave of [false, true]) {
    expect(await request('meeting:start', { mayLeave })).toEqual({ ok: true })
    say('One')
    setProviders(openAI, { vendor: 'ollama', baseUrl: ollama.baseUrl })
    expect((await stop()).minutes).toBe(mayLeave ? '- Said by a vendor.' : '- Said.')
    expect(openai.asked).toHaveLength(Number(mayLeave))
  }
})

test('where a small model writes nothing but the block with the tasks, they are the minutes', async () => {
  const actionItems = [
    { what: 'Order lamps', who: 'Ada', when: 'Friday' },
    { what: 'Call Bob', who: null, when: null },
  ]
  ollama.next(`\`\`\`json\n${JSON.stringify({ actionItems, suggestedTitle: null })}\n\`\`\``)
  await begin('Lamps')
  say('Ada orders lamps by Friday, and somebody calls Bob.')
  expect((await stop()).minutes).toBe('- Order lamps · Ada · Friday\n- Call Bob')
})

test('a small model’s plain sentences are minutes, and its “null” is no title', async () => {
  const item = { what: 'Order lamps', who: 'null', when: 'null' }
  for (const [actionItems, whens] of [
    [[], []],
    [[item], [null]],
  ] as const) {
    const block = JSON.stringify({ actionItems, suggestedTitle: 'null' })
    ollama.next(`**Summary:** We take 200 lamps.\n\n\`\`\`json\n${block}\n\`\`\``)
    await begin('Lamps')
    say('We take 200 lamps.')
    const { meeting, done, minutes } = await stop()
    expect(minutes).toBe('**Summary:** We take 200 lamps.')
    expect(meeting).toMatchObject({ title: 'Lamps', status: 'done' })
    expect(done).toMatchObject({ status: 'done', actionItems: whens.map(when => ({ when, who: when })) })
  }
})

test('while a slow computer still writes one meeting down, the next one is recorded', async () => {
  behave({ takesMs: 1000 })
  await begin('First')
  say('One', 0, 30_000)
  say('Two', 30_000, 30_000)
  await request('meeting:stop')
  expect(await request('meeting:state')).toMatchObject({ phase: 'processing', isSpeechLeft: true })
  await begin('Second')
  say('Three')
  await vi.waitFor(async () => expect(await lines()).toEqual(['Three']), PATIENT)
  const { transcript } = await stop()
  expect(transcript).toMatch(/# Second.*\n\n\[00:00:01\] Three\n$/s)

  const ended = async () =>
    (await request('meeting:list')).filter(({ title }) => ['First', 'Second'].includes(title))
  await vi.waitFor(
    async () => expect(await ended()).toMatchObject([{ status: 'done' }, { status: 'done' }]),
    PATIENT,
  )
  const [, first] = await ended()
  expect(readFileSync(first?.transcriptPath ?? '', 'utf8')).toMatch(
    /\n\n\[00:00:00\] One\n\[00:00:30\] Two\n$/,
  )
  expect(first?.minutesPath).toBeTruthy()
})

test('of a meeting that is deleted, nothing is written down any more', async () => {
  behave({ takesMs: 500 })
  await begin('Gone')
  const { meetingId } = await request('meeting:state')
  say('One', 0, 30_000)
  say('Two', 30_000, 30_000)
  await request('meeting:stop')
  await begin('Next')
  expect(await request('meeting:delete', meetingId ?? '')).toEqual({ ok: true })
  say('Three')
  expect((await stop()).transcript).toMatch(/\n\n\[00:00:01\] Three\n$/)
  const ends = told.flatMap(([channel, end]) => (channel === 'meeting:done' ? [end] : []))
  expect(ends).toMatchObject([{ title: 'Next' }])
  expect(readdirSync(tmpdir(), { recursive: true }).filter(name => `${name}`.includes('tvk-'))).toEqual([])
})

test('a meeting whose files can’t be deleted stays on the list', async () => {
  const elsewhere = join(app.getPath('home'), 'transcript.md')
  createMeeting({ id: 'strange', title: '', startedAt: '2026', transcriptPath: elsewhere })
  expect(await request('meeting:delete', 'strange')).toEqual({
    ok: false,
    error: 'PATH_OUTSIDE_MEETINGS_DIR',
  })
  expect(await request('meeting:openMinutes', 'strange')).toEqual({ ok: false, error: 'NO_MINUTES' })
  expect((await request('meeting:list')).map(({ id }) => id)).toContain('strange')

  const program = join(app.getPath('home'), 'program.md')
  writeFileSync(program, '')
  updateMeeting('strange', { minutesPath: program })
  const gone = { ok: false, error: expect.stringContaining('aren’t in the meeting’s folder') }
  expect(await request('meeting:openMinutes', 'strange')).toEqual(gone)
})
