import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { app } from 'electron'
import { expect, test, vi } from 'vitest'
import { report, request } from '../../../test/request.ts'
import { installTranscriber, speech } from '../../../test/transcriber/index.ts'
import { replaceAddresses, startVendors } from '../../../test/vendors/index.ts'

/**
 * The modules below are imported dynamically because static imports would run before the addresses
 * are replaced.
 */
const vendors = await startVendors()
replaceAddresses(vendors.addresses)
await import('../storage/testing.ts')
const { setProviders } = await import('../models/testing.ts')
const { registerMeetingIpc } = await import('./index.ts')

Object.assign(process, { resourcesPath: join(app.getPath('home'), 'resources') })
installTranscriber(process.resourcesPath, app.getPath('userData'))
registerMeetingIpc()

const say = (text: string, startOffsetMs: number) =>
  report('meeting:segment', { wavB64: speech(text), startOffsetMs, endOffsetMs: startOffsetMs + 2000 })

/**
 * Stopping only moves the meeting to processing; it is idle again once the minutes are ready or
 * have failed.
 */
const over = () =>
  vi.waitFor(async () => expect(await request('meeting:state')).toMatchObject({ phase: 'idle' }), 30_000)

test('what is said becomes a transcript, and then minutes with things to do', async () => {
  setProviders({ vendor: 'ollama', baseUrl: vendors.ollama.baseUrl })
  vendors.ollama.next(`## Summary

- We move in May.

\`\`\`json
{"actionItems":[{"what":" Write to the landlord ","who":"ada","when":"Friday"},{"what":""}],"suggestedTitle":"The move"}
\`\`\``)
  expect(await request('meeting:start', { title: ' Plan ' })).toEqual({ ok: true })
  expect(await request('meeting:start', {})).toEqual({ ok: false, error: 'MEETING_ALREADY_LIVE' })
  say('We move in May.', 1000)
  // 62,000 ms after the start becomes [00:01:02] in the transcript.
  say('Ada writes a letter.', 62_000)
  await request('meeting:stop')
  await over()

  const [meeting] = await request('meeting:list')
  expect(meeting).toMatchObject({ title: 'The move', status: 'done', endedAt: expect.any(String) })
  const [transcript, minutes] = [meeting?.transcriptPath, meeting?.minutesPath].map(path =>
    readFileSync(path ?? '', 'utf8'),
  )
  // The transcript keeps the title given at the start, trimmed, while the record takes the one the
  // model suggests.
  expect(transcript).toMatch(
    /^# Plan\n\nStarted .*\n\n\[00:00:01\] We move in May.\n\[00:01:02\] Ada writes a letter.\n$/,
  )
  expect(minutes).toBe('## Summary\n\n- We move in May.')
  // The item with an empty "what" is dropped, and the spaces around the other are trimmed.
  expect(await request('meeting:unshown')).toMatchObject([
    {
      summaryLine: 'Meeting "The move" — minutes and action items are ready.',
      actionItems: [{ what: 'Write to the landlord', who: 'ada', when: 'Friday', suggestedAgentId: null }],
    },
  ])
  report('meeting:shown', meeting?.id ?? '')
  expect(await request('meeting:unshown')).toEqual([])
})
