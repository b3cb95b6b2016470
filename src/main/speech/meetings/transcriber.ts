import { execFile } from 'node:child_process'
import { relative } from 'node:path'
import { ExplainedError, messageOf } from '../../frame/errors/index.ts'
import { realPath } from '../../frame/storage/index.ts'
import { localSttStatus, WHISPER_MODEL_FILE, whisperCliPath, whisperModelDir } from './speechModel.ts'

/** Tests shorten it, so that a transcriber that hangs can be tried. */
const MINUTE_MS = Number(process.env.DUVEVOV_SPEECH_MINUTE_MS) || 60_000
const LOCAL_STT_TIMEOUT_MS = MINUTE_MS
/** For a second try, after the first has taken too long: the computer may have been busy for a while. */
const PATIENT_TIMEOUT_MS = 4 * MINUTE_MS
const MOST_OUTPUT = 4 * 1024 * 1024
const MOST_DETAIL = 300
/** The code with which the transcriber ends when it can't read its model. */
const NO_MODEL = 3

const HANGS =
  'The speech program took longer than four minutes, so these words are missing. Close other programs that keep the computer busy.'

/** Nothing can be written down until the user has seen to the program or its model. */
export class TranscriberGone extends ExplainedError {}

/** What is said in a sound file, as text. */
export async function transcribeLocalWav(wavPath: string, isPatient = false): Promise<string> {
  // Under Windows the transcriber can't open paths with letters beyond ASCII, and the user's own folder may have some.
  // So it is started in the model's folder, with paths that begin there.
  const cwd = realPath(whisperModelDir())
  const file = relative(cwd, realPath(wavPath))
  const args = ['-m', WHISPER_MODEL_FILE, '-f', file, '-l', 'auto', '--no-timestamps', '--no-prints']
  const { failure, stdout, stderr } = await run(
    args,
    cwd,
    isPatient ? PATIENT_TIMEOUT_MS : LOCAL_STT_TIMEOUT_MS,
  )
  const text = stdout.trim()
  if (failure?.killed && failure.code !== 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER') {
    throw new ExplainedError('local STT timed out', HANGS)
  }
  // If it can't read the sound file, it reports that but ends as if all had gone well.
  const reason = text ? undefined : /^error: *(.+)/m.exec(stderr)?.[1]
  if (!failure && !reason) return text
  if (failure?.code === NO_MODEL || !localSttStatus().ready) {
    throw new TranscriberGone('no transcriber', failure?.code === NO_MODEL ? MODEL_DAMAGED : GONE)
  }
  const detail = (reason ?? (stderr.trim() || messageOf(failure))).slice(0, MOST_DETAIL)
  throw new ExplainedError(`whisper-cli failed: ${detail}`, `The speech program failed: ${detail}.`)
}

const KEPT = 'What is said is kept, and written down at the next start of DuvevOV after that.'
const GONE = `The speech program or its model is missing. Put it back. ${KEPT}`
const MODEL_DAMAGED = `The speech model can’t be read. End the meeting, remove the model, and download it again. ${KEPT}`

interface Ran {
  readonly failure: (Error & { readonly killed?: boolean; readonly code?: unknown }) | null
  readonly stdout: string
  readonly stderr: string
}

const run = (args: readonly string[], cwd: string, timeout: number) =>
  new Promise<Ran>(resolve => {
    const limits = { timeout, killSignal: 'SIGKILL', maxBuffer: MOST_OUTPUT } as const
    execFile(whisperCliPath(), args, { cwd, windowsHide: true, ...limits }, (failure, stdout, stderr) =>
      resolve({ failure, stdout, stderr }),
    )
  })

const ANNOTATION = /\[[^[\]]*\]|\([^()]*\)|\*[^*]*\*|♪[^♪]*♪/g

/** Whether the transcriber only describes what it hears, such as "[BLANK_AUDIO]" or "(wind blowing)". */
export function isNonSpeechAnnotation(text: string): boolean {
  const rest = text.replace(ANNOTATION, '')
  return rest !== text && !/[\p{L}\p{N}_]/u.test(rest)
}
