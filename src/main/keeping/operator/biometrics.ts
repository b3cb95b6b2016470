/*
 * Finds out whether the operator can be recognised by Touch ID or Windows Hello, and asks for that
 * recognition. The two exported functions choose by platform: macOS is reached through Electron,
 * Windows by starting a companion program for each question and reading the first line it prints.
 * No state is kept between calls, and a verification looks for its device or program itself, so it
 * needs no check before it. Refusals and failed runs come back as results with a reason.
 */
import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { systemPreferences } from 'electron'
import type { BiometricAvailability, BiometricVerification } from '../../../contract/index.ts'
import { companionPath } from '../../frame/desktopAccess/index.ts'

/**
 * In milliseconds. When it runs out, the program is killed and the check answers 'helper-error'.
 */
const CHECK_MS = 5000
/** How long the operator has to look into a camera or to use their finger. */
const VERIFICATION_MS = 120_000

/** What a caller can set in place of what holds on this system. */
export interface BiometricOverrides {
  /**
   * Decides which branch runs. The other two fields matter for 'win32' only.
   */
  readonly platform?: NodeJS.Platform
  /** Path of the Windows Hello companion program. */
  readonly program?: string
  /** In milliseconds. */
  readonly timeLimit?: number
}

export async function checkBiometricAvailability({
  platform = process.platform,
  ...overrides
}: BiometricOverrides = {}): Promise<BiometricAvailability> {
  if (platform === 'darwin') return checkTouchId()
  if (platform === 'win32') return checkWindowsHello(overrides)
  return unavailable('Biometric unlock', 'unsupported-platform')
}

/**
 * Without a prompt, the chosen branch takes `DEFAULT_PROMPT`; an empty string is passed on as it
 * is.
 */
export async function requestBiometricVerification(
  prompt?: string,
  { platform = process.platform, ...overrides }: BiometricOverrides = {},
): Promise<BiometricVerification> {
  if (platform === 'darwin') return verifyWithTouchId(prompt)
  if (platform === 'win32') return verifyWithWindowsHello(prompt, overrides)
  return { ok: false, reason: 'unavailable' }
}

/**
 * `kind` is 'unavailable' even if the system is known; only `label` still tells which one was
 * asked.
 */
const unavailable = (label: BiometricAvailability['label'], reason: string): BiometricAvailability => ({
  available: false,
  kind: 'unavailable',
  label,
  reason,
})

const DEFAULT_PROMPT = 'Unlock DuvevOV operator access'

/** Whether Touch ID can be used. Electron has this function on macOS only. */
const canPromptTouchId = () => systemPreferences.canPromptTouchID?.() ?? false

function checkTouchId(): BiometricAvailability {
  try {
    if (canPromptTouchId()) return { available: true, kind: 'touchId', label: 'Touch ID' }
    return unavailable('Touch ID', 'device-not-present')
  } catch (error) {
    console.warn('[Auth] Touch ID could not be queried:', error)
    return unavailable('Touch ID', 'error')
  }
}

async function verifyWithTouchId(prompt = DEFAULT_PROMPT): Promise<BiometricVerification> {
  // Comes before the prompt, because a rejection there would be reported as 'failed' or
  // 'cancelled', not as 'unavailable'.
  if (!canPromptTouchId()) return { ok: false, reason: 'unavailable' }
  try {
    // Resolves without a value: that it resolves is the success, and a refusal arrives as a
    // rejection.
    await systemPreferences.promptTouchID(prompt)
    return { ok: true }
  } catch (error) {
    const { message } = error as Error
    // A cancelled prompt is told from other failures by its message alone. The pattern fits both
    // 'canceled' and 'cancelled', in either case.
    if (/cancel/i.test(message)) return { ok: false, reason: 'cancelled' }
    return { ok: false, reason: 'failed', error: message }
  }
}

/**
 * In bytes, for stdout and stderr each. More on either of them ends the run as a failure.
 */
const OUTPUT_LIMIT = 64 * 1024

/** The companion program that speaks with Windows Hello. */
const helloProgram = (): string => companionPath('tvk-hello.exe')

/** The first line that the program answers; null if the run failed, even if it had written something before. */
function askHelloProgram(program: string, args: string[], timeout: number): Promise<string | null> {
  // A program can ignore SIGTERM, the default, and the promise would then stay pending beyond the
  // time limit. SIGKILL can't be ignored.
  const options = { timeout, killSignal: 'SIGKILL', maxBuffer: OUTPUT_LIMIT, windowsHide: true } as const
  return new Promise(resolve => {
    // `error` is set after an exit code other than 0, a kill, too much output or a failed start.
    // Output is dropped then, so a 'verified' printed before a crash doesn't count.
    execFile(program, args, options, (error, output) => resolve(error ? null : firstLine(output)))
  })
}

/**
 * Trimming first skips blank lines at the start; trimming again removes the `\r` of a Windows line
 * end. '\nverified\r\nmore' becomes 'verified\r' and then 'verified'.
 */
const firstLine = (output: string) => output.trim().split('\n', 1)[0]?.trim() ?? ''

const KNOWN_OBSTACLES = ['device-not-present', 'not-configured', 'disabled-by-policy', 'device-busy']

async function checkWindowsHello({
  program = helloProgram(),
  timeLimit = CHECK_MS,
}: BiometricOverrides): Promise<BiometricAvailability> {
  const missing = (reason: string) => unavailable('Windows Hello', reason)
  // Without this, a missing program would fail to start and look like 'helper-error'.
  if (!existsSync(program)) return missing('helper-missing')
  const answer = await askHelloProgram(program, ['check'], timeLimit)
  // null is a failed run; '' further down is a run that ended well but printed nothing.
  if (answer === null) return missing('helper-error')
  if (answer === 'available') return { available: true, kind: 'windowsHello', label: 'Windows Hello' }
  if (answer === '') return missing('no-output')
  return missing(KNOWN_OBSTACLES.includes(answer) ? answer : `unrecognised:${answer}`)
}

/**
 * Only the exact word 'verified' lets the operator in. A busy device counts as 'failed' here,
 * though the check reports it as an obstacle.
 */
const VERIFICATIONS: Readonly<Record<string, BiometricVerification>> = {
  verified: { ok: true },
  'device-not-present': { ok: false, reason: 'unavailable' },
  'not-configured': { ok: false, reason: 'unavailable' },
  'disabled-by-policy': { ok: false, reason: 'unavailable' },
  'device-busy': { ok: false, reason: 'failed' },
  'retries-exhausted': { ok: false, reason: 'failed' },
  canceled: { ok: false, reason: 'cancelled' },
}

async function verifyWithWindowsHello(
  prompt = DEFAULT_PROMPT,
  { program = helloProgram(), timeLimit = VERIFICATION_MS }: BiometricOverrides,
): Promise<BiometricVerification> {
  if (!existsSync(program)) return { ok: false, reason: 'unavailable' }
  const answer = await askHelloProgram(program, ['verify', prompt], timeLimit)
  if (answer === null) return { ok: false, reason: 'failed' }
  // A plain lookup would also find inherited names such as 'constructor' and return a function as
  // the result.
  if (Object.hasOwn(VERIFICATIONS, answer)) return VERIFICATIONS[answer] as BiometricVerification
  return { ok: false, reason: 'failed', error: explained(answer) }
}

/**
 * 'error:no camera' gives 'no camera', while an unknown 'maybe' is quoted whole behind an
 * explanation.
 */
function explained(answer: string): string {
  if (answer === '') return 'tvk-hello produced no output'
  if (answer.startsWith('error:')) return answer.slice('error:'.length)
  return `unrecognised tvk-hello output: ${answer}`
}
