/*
 * Sends media requests through the channels that pages use, against local vendor servers, and
 * checks what they leave behind: the answer, the task, the agent's status, the files and what the
 * vendors were asked. One agent, Mia, and one store serve all tests, so counts, tasks and pictures
 * carry over between them. Before a test the stream and the vendors' lists of requests are
 * emptied, and routes and providers are set again. A typical test then replaces a route, sends a
 * request and hands the answer to outcome, which checks that the work has ended before the task is
 * compared.
 */
import { vendors } from '../../../../test/outside.ts'
import '../../frame/storage/testing.ts'

import { readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { BrowserWindow, powerSaveBlocker } from 'electron'
import { afterAll, afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { request } from '../../../../test/request.ts'
import type { Asked } from '../../../../test/vendors/index.ts'
import { MP3, MP4, PNG, serveMedia } from '../../../../test/vendors/media.ts'
import { errorBody, NOT_IN_PLAN } from '../../../../test/vendors/refusals.ts'
import type { MediaTaskResult, ProviderVendor, TaskStreamChunk } from '../../../contract/index.ts'
import { admitPage } from '../../frame/messages/index.ts'
import { DEFAULT_WS_ID } from '../../frame/storage/index.ts'
import { registerProviderHandlers } from '../../models/asking/index.ts'
import { addProviders, setProviders } from '../../models/asking/testing.ts'
import { createAgent, getAgent } from '../../records/agents/index.ts'
import { ARTIFACTS_DIR, listPictures } from '../../records/artifacts/index.ts'
import { getTask, listTasks, updateTask } from '../../records/tasks/index.ts'
import { registerDispatchHandlers } from '../dispatch/index.ts'
import { generateChiefAudio, registerMediaHandlers } from './index.ts'

registerMediaHandlers()
registerDispatchHandlers()
registerProviderHandlers()
afterAll(vendors.stop)

const { openai, openrouter, elevenlabs, google } = vendors
const agentId = createAgent({ workspaceId: DEFAULT_WS_ID, name: 'Mia', icon: 'M', color: '#123456' }).id
const stream: TaskStreamChunk[] = []

beforeEach(() => {
  // Shortens the wait between two looks at a video job, which would otherwise slow the tests down.
  vi.stubEnv('DUVEVOV_VIDEO_POLL_MS', '1')
  const webContents = {
    isDestroyed: () => false,
    // Chunks of other channels are dropped, so the last entry of stream is the last thing said
    // about a task.
    send: (channel: string, chunk: TaskStreamChunk) => channel === 'task:streamChunk' && stream.push(chunk),
  }
  const window = { isDestroyed: () => false, webContents } as unknown as BrowserWindow
  admitPage(window.webContents)
  // Broadcasts go to the windows listed here, which is how chunks reach the send function above.
  vi.spyOn(BrowserWindow, 'getAllWindows').mockReturnValue([window])
  stream.length = 0
  // Emptied in place, since the tests hold on to these same arrays. It makes asked[0] the first
  // request of the current test.
  for (const { asked } of [openai, google, openrouter, elevenlabs]) asked.length = 0
  serveMedia(vendors)
  // The order doesn't decide: with google listed first, the tests still expect a picture without a
  // chosen provider to come from openai.
  has('google', 'openai', 'openrouter')
})
// Keeps the shorter times that single tests set from reaching the next one.
afterEach(() => void vi.unstubAllEnvs())

/**
 * Answers the providers in the order of the names, so tests can pick an id by its position.
 */
const has = (...names: ProviderVendor[]) => setProviders(...names.map(vendor => ({ vendor })))
/**
 * Looks into subfolders too. Comparing the list before and after a request shows whether a failure
 * left a file behind.
 */
const files = () => readdirSync(ARTIFACTS_DIR, { recursive: true })

/** What became of a request: its task, and what the windows were told last. */
function outcome(answer: MediaTaskResult) {
  // An answer that was refused before its task began has no taskId.
  const taskId = 'taskId' in answer ? answer.taskId : undefined
  const last = stream.at(-1)
  // Success, failure and cancellation must all close the stream with an empty last chunk.
  // Otherwise a page would go on waiting for more.
  expect(last).toEqual({ taskId, chunk: '', done: true })
  expect(getAgent(agentId)?.status).toBe('idle')
  return getTask(taskId ?? '')
}

// One instruction serves all three kinds and shows how they read it: the picture gets the full
// sentence as its prompt, while speech gets just the quoted words. The body sent for the video
// isn't compared here.
test.each([
  ['image', 'agent:generateImage', PNG, openai, { prompt: 'Say: "A red fox"' }],
  ['audio', 'agent:generateAudio', MP3, openai, { input: 'A red fox', voice: 'nova' }],
  ['video', 'agent:generateVideo', MP4, google, undefined],
] as const)('%s is kept as the artifact of a finished task', async (kind, channel, bytes, vendor, asked) => {
  // Reads the agent afresh at each call. The count carries over from earlier tests, so only its
  // growth by one can be checked.
  const done = () => getAgent(agentId)?.meta.tasksCompleted ?? 0
  const before = done()
  const answer = await request(channel, { agentId, instruction: 'Say: "A red fox"' })
  // Shows the whole refusal if the request fails, and lets the type checker know that artifactPath
  // exists below.
  if (!answer.ok) throw new Error(JSON.stringify(answer))
  expect(readFileSync(answer.artifactPath)).toEqual(bytes)
  expect(done()).toBe(before + 1)
  expect(outcome(answer)).toMatchObject({
    status: 'done',
    text: 'Say: "A red fox"',
    result: `[Generated ${kind}]`,
    artifactPath: answer.artifactPath,
    meta: { outputType: kind, providerUsed: `${kind}-generation` },
  })
  if (asked) expect(vendor.asked[0]?.body).toMatchObject(asked)
})

/**
 * It is 24 bytes long, a number that comes back in the messages expected further down.
 */
const page = '<html>Bad gateway</html>'
/**
 * Answers a function, so that a repeated request gets a new Response; the body of one can be read
 * only once.
 */
const pictureOf = (bytes: Buffer | string) => () =>
  Response.json({ data: [{ b64_json: Buffer.from(bytes).toString('base64') }] })
const pictureAt = (path: string) => () => Response.json({ data: [{ url: `${openai.baseUrl}${path}` }] })
/**
 * Never settles, so a request that gets this ends by a time limit or by being cancelled.
 */
const silence = () => new Promise<Response>(() => {})

// Half a picture still begins with the PNG signature, but IEND is missing from its first 40 bytes.
// That makes it fail isImage just as the error page does.
test.each([
  [
    'refuses',
    () => Response.json({ error: { message: 'Not this prompt.' } }, { status: 400 }),
    /^OpenAI \(gpt-image-2\.6-flare\) answered 400: Not this prompt\./,
  ],
  ['answers an error page', () => new Response(page, { status: 502 }), /^OpenAI \(gpt-image.*answered 502\./],
  ['sends a page as the picture', pictureOf(page), /no whole picture/],
  ['sends half a picture', pictureOf(PNG.subarray(0, 40)), /no whole picture/],
  ['names a picture that is gone', pictureAt('/gone.png'), /answered 404/],
  ['sends nothing', () => Response.json({ data: [] }), /sent no picture$/],
  ['falls silent', silence, /did not answer within 0\.2 seconds/],
])('no picture is kept when the vendor %s', async (_how, route, reason) => {
  // 200 ms is the "0.2 seconds" that the message for the silent vendor names.
  vi.stubEnv('DUVEVOV_MODEL_SILENCE_MS', '200')
  openai.on('/images/generations', route)
  // With openai alone, no other vendor can step in and hide the failure.
  has('openai')
  const before = files()
  const answer = await request('agent:generateImage', { agentId, instruction: 'A red fox' })
  expect(answer).toMatchObject({ ok: false, error: expect.stringMatching(reason) })
  expect(outcome(answer)).toMatchObject({
    status: 'error',
    error: expect.stringMatching(reason),
    artifactPath: null,
  })
  expect(files()).toEqual(before)
})

test('a picture is asked for again where the vendor has refused in passing, and not where it may be paid for', async () => {
  vi.stubEnv('DUVEVOV_MODEL_MINUTE_MS', '1000')
  has('openai')
  const draw = () => request('agent:generateImage', { agentId, instruction: 'A red fox' })
  // Each request takes one status off the list. The first drawing is refused with 429 and 503, and
  // its third attempt finds the list empty and gets the picture.
  const refusals = [429, 503]
  openai.on('/images/generations', () => {
    const status = refusals.shift()
    return status ? Response.json({ error: { message: 'Slow down.' } }, { status }) : pictureOf(PNG)()
  })
  expect(outcome(await draw())).toMatchObject({ status: 'done' })
  // After a 504 the vendor may have made the picture all the same. A second attempt would find the
  // list empty and succeed, so the expected error proves that none was made.
  refusals.push(504)
  expect(outcome(await draw())).toMatchObject({
    status: 'error',
    error: expect.stringMatching(/answered 504/),
  })
})

test('a picture that the plan doesn’t include fails at once, whatever the vendor says about later', async () => {
  has('google')
  // The status is the same 429 as for a passing refusal. Only the body tells that waiting won't
  // help.
  google.on(':generateContent', () => Response.json(errorBody('google', NOT_IN_PLAN), { status: 429 }))
  const answer = await request('agent:generateImage', { agentId, instruction: 'A red fox' })
  expect(outcome(answer)).toMatchObject({
    status: 'error',
    error: expect.stringMatching(/^Your plan at Google AI/),
  })
  // A single request shows that nothing was tried again.
  expect(google.asked).toHaveLength(1)
})

test('a picture that waits for a provider is made by the next once that one is removed', async () => {
  const [busy] = has('openai')
  openai.on('/images/generations', () => Response.json({ error: { message: 'Slow down.' } }, { status: 429 }))
  const picture = request('agent:generateImage', { agentId, instruction: 'A red fox' })
  // Waits until the task is held up by the busy provider, so that the removal below hits a request
  // that is already waiting.
  await expect.poll(() => listTasks(DEFAULT_WS_ID)[0]?.waitsFor).toMatch(/^OpenAI .* takes no more requests/)
  // Added before the removal, so that there is another provider to choose once the first is gone.
  addProviders({ vendor: 'google' })
  await request('provider:remove', busy?.id ?? '')
  expect(outcome(await picture)).toMatchObject({ status: 'done' })
  expect(google.asked).toHaveLength(1)
})

test('the chosen provider makes the picture, whatever another one does', async () => {
  // Google is the second in the list, and it is chosen by its id although openai would otherwise
  // get the picture.
  const { id: providerId } = has('openai', 'google')[1] ?? {}
  const prompt = 'A red lamp at dusk, 35 mm'
  const answer = await request('agent:generateImage', { agentId, instruction: 'Flyer', prompt, providerId })
  expect([openai.asked.length, google.asked.length]).toEqual([0, 1])
  // The vendor is sent the prompt, while the task keeps the shorter instruction as its text.
  expect(google.asked[0]?.body.contents).toEqual([{ parts: [{ text: prompt }] }])
  expect(outcome(answer)).toMatchObject({ status: 'done', text: 'Flyer' })
  // Without a chosen provider the usual choice applies again, and openai gets its first request.
  await request('agent:generateImage', { agentId, instruction: 'Flyer', providerId: '' })
  expect(openai.asked).toHaveLength(1)
})

test('a picture can come from an address, and from Google, which says why it declines', async () => {
  // The answer holds just an address; the second route serves the picture itself from there.
  openai.on('/images/generations', pictureAt('/fox.png'))
  openai.on('/fox.png', () => new Response(PNG))
  const draw = () => request('agent:generateImage', { agentId, instruction: 'A red fox' })
  expect(outcome(await draw())).toMatchObject({ status: 'done' })

  has('google')
  expect(outcome(await draw())).toMatchObject({ status: 'done' })
  const parts = [{ text: 'I draw no foxes.' }]
  // A text part without any picture data is how the model declines here, and its words must reach
  // the user.
  google.on(':generateContent', () => Response.json({ candidates: [{ content: { parts } }] }))
  expect(outcome(await draw())).toMatchObject({
    error: 'Google AI (gemini-3.1-flash-image) sent no picture: I draw no foxes.',
  })
})

test('a text that is too long to be spoken at once says so', async () => {
  // Six characters a thousand times make 6,000, more than the 4,096 that are spoken at once. The
  // task is done all the same, and its result carries the remark.
  const answer = await request('agent:generateAudio', { agentId, instruction: 'Lamp. '.repeat(1000) })
  expect(outcome(answer)).toMatchObject({
    status: 'done',
    result: expect.stringMatching(/^\[Generated audio\] Only its first 4,096 characters/),
  })
})

test('without a provider that can do it nothing begins', async () => {
  // Anthropic makes none of these kinds, and the Google entry has no key, so no provider is left
  // to choose.
  setProviders({ vendor: 'anthropic' }, { vendor: 'google', key: '' })
  const tasks = listTasks(DEFAULT_WS_ID).length
  const instruction = 'A red fox'
  expect(await request('agent:generateAudio', { agentId, instruction })).toMatchObject({
    friendlyMessage: expect.stringMatching(/OpenAI or OpenRouter key/),
  })
  expect(await request('agent:generateVideo', { agentId, instruction })).toMatchObject({
    friendlyMessage: expect.stringMatching(/Google AI/),
  })
  // An unknown agent is noticed before a provider is looked for, so the answer is a plain error
  // and not the advice about keys.
  expect(await request('agent:generateImage', { agentId: 'nobody', instruction })).toEqual({
    ok: false,
    error: 'Agent not found',
  })
  // None of the three refusals may leave a task in the list.
  expect(listTasks(DEFAULT_WS_ID)).toHaveLength(tasks)
})

const keyed = (vendor: string) => ({ id: vendor, vendor, apiKey: 'key' })

test('the chief speaks with the voice that its vendor knows', async () => {
  // The emoji takes two UTF-16 units, so the text has 4,097. The cut at 4,096 falls inside the
  // emoji, and the half that remains is sent as the replacement character.
  const long = `${'a'.repeat(4095)}😀`
  // OpenAI speaks although OpenRouter is listed first, and uses "nova" in place of "ash".
  await generateChiefAudio(long, 'ash', [keyed('openrouter'), keyed('openai')])
  await generateChiefAudio('Hello', '../ash', [keyed('openai'), keyed('elevenlabs')])
  expect(openai.asked[0]?.body).toMatchObject({ voice: 'nova', input: `${'a'.repeat(4095)}\ufffd` })
  // The slash in the voice is encoded, so the name stays a single segment of the path and can't
  // lead to another address.
  expect(elevenlabs.asked[0]?.path).toBe('/v1/text-to-speech/..%2Fash')
})

test.each(['alloy', 'echo', 'fable', 'onyx', 'nova', 'shimmer'])(
  'OpenRouter speaks where “%s” was chosen',
  async voice => {
    expect(await generateChiefAudio('Hello', voice, [keyed('openrouter')])).toMatchObject({ success: true })
  },
)

// ElevenLabs reports used-up credit with status 401. The status in the body must be read, or the
// user would be told that the key is wrong. The last case answers 200, so only the check of the
// bytes catches it.
test.each([
  [
    () => Response.json({ detail: { message: 'No such voice.' } }, { status: 404 }),
    /^ElevenLabs \(eleven_multilingual_v2\) answered 404: No such voice\./,
  ],
  [
    () => Response.json({ detail: { status: 'quota_exceeded', message: 'No credits.' } }, { status: 401 }),
    /^Your credit at ElevenLabs .* is used up: No credits\./,
  ],
  [() => new Response(page, { status: 502 }), /^ElevenLabs .* answered 502\./],
  [() => new Response(page), /^ElevenLabs .* sent a file that is no speech \(24 bytes\)\. Try again\.$/],
])('speech that fails says why: %#', async (route, error) => {
  elevenlabs.on('', route)
  expect(await generateChiefAudio('Hi', 'ash', [keyed('elevenlabs')])).toMatchObject({
    success: false,
    error: expect.stringMatching(error),
  })
})

const film = (instruction: string, details: object = {}) =>
  request('agent:generateVideo', { agentId, instruction, ...details })

/** Has a picture made, and answers its path. */
async function draw(instruction: string, by = agentId): Promise<string> {
  // The author can be another agent, which the test about permissions needs.
  const answer = await request('agent:generateImage', { agentId: by, instruction })
  if (!answer.ok) throw new Error(JSON.stringify(answer))
  return answer.artifactPath
}

// Only the vertical shape is also sent as a field. The square one is told to the model in the
// words of the input alone, though the task records both.
test.each([
  ['vertical', '9:16', { aspect_ratio: '9:16' }],
  ['square', '1:1', {}],
])('length and shape of a video are those that its words name: %s', async (word, aspectRatio, shape) => {
  const instruction = `Waves at sunset, 5 seconds, ${word}`
  expect(outcome(await film(instruction))).toMatchObject({
    status: 'done',
    meta: { durationSeconds: 5, aspectRatio },
  })
  expect(google.asked.at(-1)?.body).toEqual({
    model: 'gemini-omni-1.2-flash',
    input: `${instruction}\n\nLength: 5 seconds. Aspect ratio: ${aspectRatio}.`,
    response_format: { type: 'video', duration: '5s', ...shape },
  })
})

test('no vendor is sent a picture of an agent whose work it may not see', async () => {
  // Skips google, whose id isn't needed; Vera is allowed the second provider, openai.
  const [, openAi] = has('google', 'openai')
  // May use OpenAI and nothing else, while videos are made by Google. A video that shows one of
  // her pictures therefore has no provider, whoever asks for it.
  const vera = createAgent({
    ...{ workspaceId: DEFAULT_WS_ID, name: 'Vera', icon: 'V', color: '#123456' },
    aiPermissions: { allowedTools: [], allowedProviderIds: [openAi?.id ?? ''], maxTokensPerTask: 1000 },
  })
  // Drawn before Vera's, so that the newest picture is one that Mia may not send to Google.
  const own = await draw('A fox')
  const path = await draw('Our logo', vera.id)
  // Leaves only the requests of the films below to be counted.
  google.asked.length = 0
  const refusal = {
    friendlyMessage: expect.stringMatching(
      /^The picture for this is Vera’s\. None of the providers that Vera may use/,
    ),
  }
  // The words "our logo" find Vera's picture by its task text, and the next request names it by
  // its path. Both ways must end in the same refusal.
  expect(await film('Animate our logo')).toMatchObject(refusal)
  expect(await film('Wave', { durationSeconds: 8, sourceImagePath: path })).toMatchObject(refusal)
  expect(google.asked).toEqual([])
  // Though Vera's logo is newer, "this picture" means Mia's own fox.
  expect(outcome(await film('Animate this picture'))?.meta.sourceImagePath).toBe(own)
  // "Back to life" resembles the words for animating a picture, but no picture is meant here.
  expect(outcome(await film('How to bring my garden back to life'))?.meta.sourceImagePath).toBeUndefined()
})

test('a video that its vendor only names is fetched', async () => {
  const uri = new URL('/google/v1beta/files/clip:download?alt=media', google.baseUrl).href
  // The answer gives an address where the bytes of the video would otherwise be.
  google.on('/v1beta/interactions', () => Response.json({ steps: [{ content: [{ type: 'video', uri }] }] }))
  const answer = await film('Waves')
  expect(outcome(answer)).toMatchObject({ status: 'done' })
  expect(answer.ok && readFileSync(answer.artifactPath)).toEqual(MP4)
})

test.each([
  ['picture', 'agent:generateImage', openai, '/images/generations'],
  ['speech', 'agent:generateAudio', openai, '/audio/speech'],
  ['video', 'agent:generateVideo', google, '/v1beta/interactions'],
] as const)('a %s that the user cancels ends at its vendor', async (_, channel, vendor, path) => {
  // Settles when the vendor has received the request, so that the cancellation falls into the
  // vendor's work and not before it.
  const asked = Promise.withResolvers<Asked>()
  vendor.on(path, one => {
    asked.resolve(one)
    return silence()
  })
  const answer = request(channel, { agentId, instruction: 'A red fox' })
  const one = await asked.promise
  const [task] = listTasks(DEFAULT_WS_ID, { status: 'running' })
  expect(await request('ai:cancel', task?.id ?? '')).toBe(true)
  // Cancelling counts as no error: the task keeps neither a message nor a result.
  expect(outcome(await answer)).toMatchObject({ status: 'cancelled', error: null, result: '' })
  // The vendor must see the connection close, or it would go on working. Polled because that
  // reaches the server a little after the answer.
  await expect.poll(() => one.leftAt).toBeDefined()
})

test('where a model has ended, the vendor’s next one answers, and without one the next vendor', async () => {
  // Neither vendor lists the model that is asked for first, and OpenAI lists none that speaks.
  serveMedia(vendors, { openai: ['gpt-image-9', 'gpt-4o'], openrouter: ['google/tts-9', 'x-ai/tts-9'] })
  const ask = (kind: 'Image' | 'Audio') =>
    request(`agent:generate${kind}`, { agentId, instruction: 'A red fox' })
  for (const _ of ['asks for the list', 'remembers']) outcome(await ask('Image'))
  // The first picture takes three requests: the ended model, the list, which has no body and so no
  // model, and the model found in it. The second picture goes straight to that model.
  expect(openai.asked.map(({ body }) => body?.model)).toEqual([
    ...['gpt-image-2.6-flare', undefined, 'gpt-image-9'],
    'gpt-image-9',
  ])
  const speech = outcome(await ask('Audio'))
  expect(speech).toMatchObject({ status: 'done' })
  // OpenAI has no speech model left, so the request moves on to OpenRouter, where the second of
  // the two listed models is used.
  expect(openrouter.asked.at(-1)?.body).toMatchObject({ model: 'x-ai/tts-9', input: 'A red fox' })
})

describe('a model that takes a video as a job', () => {
  // Runs after the outer beforeEach and replaces Google's models with one that works by jobs.
  beforeEach(() => serveMedia(vendors, { google: ['veo-4.0'] }))

  test('shows its progress, and only its vendor receives the key', async () => {
    // The same server under another host name, so that the redirect leads away from the vendor's
    // host.
    const elsewhere = `${openai.baseUrl}/clip.mp4`.replace('127.0.0.1', 'localhost')
    google.on('clip:download', () => new Response(null, { status: 302, headers: { location: elsewhere } }))
    openai.on('/clip.mp4', () => new Response(MP4))
    const details = { durationSeconds: 5, aspectRatio: '9:16' }
    expect(outcome(await film('Waves', details))).toMatchObject({ status: 'done' })
    const told = stream.map(({ chunk }) => chunk).join('')
    // The time shown grows by ten seconds with each look at the job, although the tests wait just
    // a millisecond between looks.
    expect(told).toMatch(/via veo-4\.0\.\.\.\n.*\n.*0:10 elapsed\n.*0:20 elapsed\nDownloading video\.\.\.\n$/)
    expect(google.asked.at(-1)?.path).toBe('/v1beta/files/clip:download?key=key&alt=media')
    // The path has no query, so the key that was sent to Google did not follow the redirect.
    expect(openai.asked.map(({ path }) => path)).toEqual(['/v1/clip.mp4'])
  })

  test('arrives although the connection is lost once, and is paid once', async () => {
    // Lets the request that gets no answer be given up after half a second.
    vi.stubEnv('DUVEVOV_MODEL_SILENCE_MS', '500')
    // Holds the paths that have failed once; from then on they answer properly.
    const lost = new Set<string>()
    /** The first request gets no answer, or only its beginning. */
    const once = (path: string, then: () => Response, first: () => Response | Promise<Response>) =>
      google.on(path, () => {
        if (lost.has(path)) return then()
        lost.add(path)
        return first()
      })
    const uri = `${google.baseUrl}/v1beta/files/clip:download`
    const response = { generateVideoResponse: { generatedSamples: [{ video: { uri } }] } }
    once(
      '/operations/1',
      () => Response.json({ done: true, response }),
      () => new Promise(() => {}),
    )
    // Four bytes are too few for isValidVideoBuffer, which wants at least eight, so the video must
    // be fetched again.
    once(
      'clip:download',
      () => new Response(MP4),
      () => new Response(MP4.subarray(0, 4)),
    )
    google.asked.length = 0
    expect(outcome(await film('Waves'))).toMatchObject({ status: 'done' })
    // Both paths did fail once, so the test can't pass without the repeated requests.
    expect(lost.size).toBe(2)
    // Starting a job is what costs money. Its status and its file may be asked for again, but the
    // job must be started once.
    expect(google.asked.filter(({ path }) => path.includes(':predictLongRunning'))).toHaveLength(1)
  })

  test('is waited for while nobody can be asked, for longer than it takes to make one', async () => {
    const uri = `${google.baseUrl}/v1beta/files/clip:download`
    const response = { generateVideoResponse: { generatedSamples: [{ video: { uri } }] } }
    google.on('clip:download', () => new Response(MP4))
    let asked = 0
    // What isn't packed as it says breaks off, as it does without a connection.
    const lost = () => new Response('lost', { headers: { 'content-encoding': 'gzip' } })
    // A hundred looks break off before one succeeds. At ten seconds a look that is well beyond the
    // ten minutes after which a job is given up, so lost connections must not count towards that
    // limit.
    google.on('/operations/1', () => (++asked > 100 ? Response.json({ done: true, response }) : lost()))
    expect(outcome(await film('Waves'))).toMatchObject({ status: 'done' })
  })

  test('keeps the computer awake while it is being made', async () => {
    vi.stubEnv('DUVEVOV_MODEL_MINUTE_MS', '10')
    vi.stubEnv('DUVEVOV_VIDEO_POLL_MS', '100')
    const held: boolean[] = []
    google.on('/operations/1', () => {
      // The id of the blocker isn't known here, so the first hundred are tried. This happens
      // inside the route, while the job is still under way.
      held.push(Array.from({ length: 100 }, (_, id) => powerSaveBlocker.isStarted(id)).includes(true))
      // The first two looks find the job unfinished, and the third ends it with an error. That
      // gives three entries and needs no video.
      return Response.json(held.length < 3 ? {} : { done: true, error: {} })
    })
    await film('Waves')
    expect(held).toEqual([true, true, true])
  })

  test('gets the picture that is meant, or does nothing', async () => {
    // Removes the pictures that earlier tests left behind, so that there is nothing to animate.
    for (const { filePath } of listPictures()) rmSync(filePath)
    const tasks = listTasks(DEFAULT_WS_ID).length
    expect(await film('Animate this picture')).toEqual({
      ok: false,
      error: expect.stringMatching(/^There is no such picture here to animate/),
    })
    // Unlike the failures in the table below, a missing picture is noticed before a task begins.
    expect(listTasks(DEFAULT_WS_ID)).toHaveLength(tasks)

    serveMedia(vendors)
    // The drawings are awaited one after the other, so the fox is the newer one and the one that
    // "this picture" means.
    const [, path] = [await draw('A lamp'), await draw('A fox')]
    serveMedia(vendors, { google: ['veo-4.0'] })
    expect(outcome(await film('Animate this picture'))).toMatchObject({
      status: 'done',
      meta: { sourceImagePath: path },
    })
    const job = google.asked.find(({ path }) => path.includes(':predictLongRunning'))
    // The job carries the picture's bytes inside the request, with the type that belongs to them.
    const image = { bytesBase64Encoded: PNG.toString('base64'), mimeType: 'image/png' }
    expect(job?.body.instances).toEqual([{ prompt: 'Animate this picture', image }])
  })

  // The first path climbs out of the artifacts folder to a settings file, which must be answered
  // as not found instead of being sent to the vendor. The 503 answers do count towards the ten
  // minutes, unlike the broken connections above.
  test.each([
    [
      'the file is none of the artifacts',
      () => {},
      { durationSeconds: 8, sourceImagePath: join(ARTIFACTS_DIR, '../../config/settings.json') },
      /^Image not found: /,
    ],
    [
      'an error page comes in place of the video',
      () => google.on('clip:download', () => new Response(page)),
      {},
      /^Downloaded video is not valid \(24 bytes\)\. URI: .* Response: <html>/,
    ],
    [
      'it takes too long',
      () => google.on('/operations/1', () => new Response(page, { status: 503 })),
      {},
      /^Google AI \(veo-4\.0\) was not done after 10 minutes/,
    ],
    [
      'no model makes videos',
      () => serveMedia(vendors, { google: ['gemini-3.8-flash'] }),
      {},
      /^Google AI \(veo-4\.0\) is not available: .*not found/,
    ],
  ])('no video is kept when %s', async (_case, prepare, details, reason) => {
    // Replaces routes or models after the hooks have set the usual ones.
    prepare()
    const before = files()
    // These requests do get a task, and the reason is kept in its result.
    expect(outcome(await film('Run', details))).toMatchObject({
      status: 'error',
      result: expect.stringMatching(reason),
    })
    expect(files()).toEqual(before)
  })
})

test('a prompt is drafted, and refined as a draft of its own', async () => {
  setProviders({ vendor: 'openai', baseUrl: openai.baseUrl })
  // The two answers are used in turn. The first has spaces around it, which the task's result must
  // not keep.
  openai.next(' A red fox in snow. ', 'A red fox at night.')
  const draft = { agentId, outputType: 'image', instruction: 'A fox' } as const
  const first = await request('agent:draftGenerationPrompt', draft)
  const refinement = { ...draft, instruction: 'At night', refinementContext: 'A red fox in snow.' }
  const second = await request('agent:draftGenerationPrompt', refinement)
  const tasks = [first, second].map(({ taskId }) => getTask(taskId ?? ''))
  expect(tasks).toMatchObject([
    { status: 'draft', result: 'A red fox in snow.' },
    { status: 'draft', result: 'A red fox at night.', meta: { outputType: 'image' } },
  ])
  // The refinement sends the earlier draft along with the new wish, so the model needs no memory
  // of the first request.
  expect(openai.asked[1]?.body.messages).toMatchObject([
    { role: 'system', content: expect.stringMatching(/image generation prompts/) },
    { content: 'Previous draft:\nA red fox in snow.\n\nRefinement request: At night' },
  ])

  openai.next('Waves at dawn.')
  // The form that is sent along says 8 seconds and square, but the instruction asks for 5 seconds
  // and vertical. The words win.
  const form = { durationSeconds: 8, aspectRatio: '1:1' }
  const shorter = {
    ...refinement,
    outputType: 'video',
    instruction: 'vertical and 5 seconds long',
    ...form,
  } as const
  expect(getTask((await request('agent:draftGenerationPrompt', shorter)).taskId ?? '')?.meta).toMatchObject({
    durationSeconds: 5,
    aspectRatio: '9:16',
  })

  // One answer for each round of the loop, in the same order: a refused key, then a blank text,
  // which counts as none.
  openai.next({ status: 401, text: 'Wrong key' }, ' ')
  for (const result of [/refused the key/, /gave no text/]) {
    const failed = await request('agent:draftGenerationPrompt', draft)
    expect(getTask(failed.taskId ?? '')).toMatchObject({
      status: 'error',
      result: expect.stringMatching(result),
    })
  }
})

test('an agent is at work until the last of its tasks has ended', async () => {
  // Holds the picture back until the test lets it go, so that the draft begins and ends in the
  // meantime.
  const { promise, resolve } = Promise.withResolvers<Response>()
  openai.on('/images/generations', () => promise)
  const picture = request('agent:generateImage', { agentId, instruction: 'A red fox' })
  setProviders({ vendor: 'openai', baseUrl: openai.baseUrl })
  await request('agent:draftGenerationPrompt', { agentId, outputType: 'image', instruction: 'A fox' })
  // The draft has ended but the picture has not, so the agent must not be shown as idle yet.
  expect(getAgent(agentId)?.status).toBe('running')
  resolve(pictureOf(PNG)())
  // Now that the last task has ended, outcome expects the agent to be idle.
  outcome(await picture)
})

test('a task that is deleted while its picture is made stays deleted', async () => {
  openai.on('/images/generations', () => {
    // The route runs while the vendor is being asked, so the deletion falls between the start of
    // the task and the recording of its result.
    const [task] = listTasks(DEFAULT_WS_ID, { status: 'running' })
    updateTask(task?.id ?? '', { status: 'deleted' })
    return pictureOf(PNG)()
  })
  const answer = await request('agent:generateImage', { agentId, instruction: 'A red fox' })
  // The picture did arrive, but recording it must not bring the task back as done.
  expect(outcome(answer)).toMatchObject({ status: 'deleted' })
})
