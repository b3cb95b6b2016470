/*
 * Fetches the speech model, tells its state and removes it. A download is written to a draft
 * beside the model, checked, and only then renamed over it, so a failed one leaves an earlier
 * model in place. The variable download ties the functions together: the status reads its
 * progress, a second caller joins its promise, and removal aborts it and waits for its end.
 */
import { existsSync, statSync } from 'node:fs'
import { mkdir, open, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { app } from 'electron'
import type { SpeechModelStatus } from '../../../contract/index.ts'
import { address } from '../../frame/addresses/index.ts'
import { companionPath } from '../../frame/desktopAccess/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { sendRequest } from '../../frame/http/index.ts'
import { firstBytes, withPatience } from '../../frame/storage/index.ts'
import { doWork } from '../../frame/work/index.ts'

export const WHISPER_MODEL_FILE = 'ggml-small.bin'
/**
 * Shown as the size while no valid model is stored. A finished download isn't measured against it.
 */
const MODEL_SIZE = 487_601_967
const MODEL_MIN_BYTES = 100 * 1024 * 1024
const GGML_FILE_MAGIC = 0x67676d6c

/** A download from which nothing arrives for so long has failed. */
const STALL_MS = 30_000

export const whisperCliPath = (): string =>
  companionPath(process.platform === 'win32' ? 'whisper-cli.exe' : 'whisper-cli')

export const whisperModelDir = (): string => join(app.getPath('userData'), 'whisper')
export const whisperModelPath = (): string => join(whisperModelDir(), WHISPER_MODEL_FILE)

export function localSttStatus(): SpeechModelStatus {
  const binary = existsSync(whisperCliPath())
  const model = validateGgmlModel(whisperModelPath())
  const sizeBytes = model ? statSync(whisperModelPath()).size : MODEL_SIZE
  return { binary, model, ready: binary && model, sizeBytes, download: download?.progress ?? null }
}

/**
 * Looks only at the size and the first four bytes. A missing or unreadable file throws, and so
 * counts as no model.
 */
export function validateGgmlModel(path: string): boolean {
  try {
    if (statSync(path).size < MODEL_MIN_BYTES) return false
    return firstBytes(path, 4).readUInt32LE() === GGML_FILE_MAGIC
  } catch {
    return false
  }
}

type Progress = NonNullable<SpeechModelStatus['download']>

interface Download {
  readonly stop: AbortController
  progress: Progress
  readonly over: Promise<void>
}

/** There is one at a time. */
let download: Download | null = null

/** Fetches the speech model. Whoever asks while that is under way waits for the same one. */
export function downloadWhisperModel(onProgress: (progress: Progress) => void): Promise<void> {
  if (download) return download.over
  const stop = new AbortController()
  const follow = (progress: Progress) => {
    if (download) download.progress = progress
    onProgress(progress)
  }
  const over = doWork({ name: 'The download of the speech model' }, () => fetchModel(stop, follow)).finally(
    () => {
      download = null
    },
  )
  // The callback of finally can't run before this line, even if the promise has already settled,
  // so it can't be overtaken and leave a finished download here.
  download = { stop, over, progress: { receivedBytes: 0, totalBytes: null } }
  return over
}

/** The user has ended it, which is no failure. */
export class DownloadEnded extends ExplainedError {}

/** Removes the model, and ends a download under way. */
export async function deleteWhisperModel(): Promise<void> {
  download?.stop.abort(new DownloadEnded('The download of the speech model was ended.'))
  // Without this wait, a rename still under way could put the model back after its removal. The
  // error is dropped here because whoever asked for the download receives it.
  await download?.over.catch(() => {})
  await withPatience(() => rm(whisperModelPath(), { force: true }))
  await withPatience(() => rm(draftPath(), { force: true }))
}

const draftPath = () => `${whisperModelPath()}.part`

async function fetchModel(stop: AbortController, onProgress: (progress: Progress) => void): Promise<void> {
  await mkdir(whisperModelDir(), { recursive: true })
  // It starts before the request, so a server that never answers is caught too. Each piece that
  // arrives starts the 30 seconds anew, and a slow but steady download may take as long as it
  // needs.
  const stalled = setTimeout(() => stop.abort(new ExplainedError('stalled', STALLED)), STALL_MS)
  try {
    await receive(draftPath(), stop.signal, progress => {
      stalled.refresh()
      onProgress(progress)
    })
    if (!validateGgmlModel(draftPath())) {
      throw new ExplainedError('downloaded file is not a ggml model', NO_MODEL)
    }
    await withPatience(() => rename(draftPath(), whisperModelPath()))
  } catch (error) {
    await withPatience(() => rm(draftPath(), { force: true }))
    // After an abort, the request fails with an error of its own making. The reason says whether
    // it stalled or was ended by a removal.
    throw stop.signal.aborted ? stop.signal.reason : error
  } finally {
    clearTimeout(stalled)
  }
}

const SERVICE = 'The server of the speech model'
const STALLED = `${SERVICE} sent nothing for ${STALL_MS / 1000} seconds. Check the connection, then try again.`
const BROKEN_OFF = 'The download of the speech model broke off. Check the connection, then try again.'
const NO_MODEL = `${SERVICE} sent something else. Try again later.`

async function receive(
  path: string,
  signal: AbortSignal,
  onProgress: (progress: Progress) => void,
): Promise<void> {
  // With a compressed answer, content-length would count other bytes than the unpacked pieces do,
  // and the comparison at the end would fail.
  const headers = { 'accept-encoding': 'identity' }
  const answer = await sendRequest(address('speech-model'), { service: SERVICE, headers, signal })
  const { status } = answer
  if (status !== 200)
    throw new ExplainedError(`HTTP ${status}`, `${SERVICE} answered ${status}. Try again later.`)
  // A header that is missing, zero or no number gives null, and then the length isn't compared.
  const totalBytes = Number(answer.headers.get('content-length')) || null
  let receivedBytes = 0
  const file = await open(path, 'w')
  try {
    for await (const piece of answer.body ?? []) {
      // On an open file handle, writeFile goes on from the current position, so the pieces follow
      // one another.
      await file.writeFile(piece)
      receivedBytes += piece.length
      onProgress({ receivedBytes, totalBytes })
    }
  } catch (error) {
    // A connection that breaks while the body is read shows up as a TypeError. Other errors, such
    // as the reason of an abort, pass unchanged.
    throw error instanceof TypeError ? new ExplainedError(BROKEN_OFF, BROKEN_OFF, { cause: error }) : error
  } finally {
    await file.close()
  }
  // An incomplete model can pass the checks, and then understands nothing.
  if (totalBytes !== null && receivedBytes !== totalBytes) throw new ExplainedError(BROKEN_OFF)
}
