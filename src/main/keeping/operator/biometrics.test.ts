/*
 * Checks how the answers of Touch ID and Windows Hello become results, without needing either
 * device. For Windows, a small Node script takes the place of the companion program and the
 * platform is overridden, so a real process is started and its output, exit code and time limit
 * count. For Touch ID, Electron's functions are spied on instead. All cases go through the two
 * exported functions.
 */
import { writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { systemPreferences } from 'electron'
import { afterEach, describe, expect, test, vi } from 'vitest'
import { checkBiometricAvailability, requestBiometricVerification } from './biometrics.ts'

afterEach(() => vi.restoreAllMocks())

// Windows starts no script under the name of a program.
describe.skipIf(process.platform === 'win32')('Windows Hello', () => {
  // One path serves all cases: each call of `helloThat` overwrites the script before, so a case
  // has to finish its run before it writes the next one.
  const program = join(homedir(), 'tvk-hello.exe')

  /** Writes a program that answers like the real one. */
  function helloThat(does: string, timeLimit = 10_000) {
    // The first line names the running Node, which lets the system start the file without a shell.
    // That also needs the executable bit; `mode` sets it when the file is created, and later
    // writes keep it.
    writeFileSync(program, `#!${process.execPath}\n${does}`, { mode: 0o755 })
    const overrides = { platform: 'win32', program, timeLimit } as const
    return {
      check: () => checkBiometricAvailability(overrides),
      verify: (prompt?: string) => requestBiometricVerification(prompt, overrides),
    }
  }
  // As a JSON literal the answer keeps its `\r\n`, and `write` adds no line break, so '' really is
  // a run without output.
  const answering = (answer: string) => helloThat(`process.stdout.write(${JSON.stringify(answer)})`)

  test.each([
    ['available\r\nmore', { available: true, kind: 'windowsHello' }],
    ['  not-configured\r\n', { available: false, kind: 'unavailable', reason: 'not-configured' }],
    ['what', { available: false, kind: 'unavailable', reason: 'unrecognised:what' }],
    ['', { available: false, kind: 'unavailable', reason: 'no-output' }],
  ])('is available or not, by the answer %j', async (answer, result) => {
    expect(await answering(answer).check()).toEqual({ ...result, label: 'Windows Hello' })
  })

  // 'toString' is in the list because every plain object inherits that name: a lookup that didn't
  // ask for own keys would find a function there.
  test.each([
    ['verified\r\n', { ok: true }],
    ['canceled', { ok: false, reason: 'cancelled' }],
    ['disabled-by-policy', { ok: false, reason: 'unavailable' }],
    ['retries-exhausted', { ok: false, reason: 'failed' }],
    ['error:no camera', { ok: false, reason: 'failed', error: 'no camera' }],
    ['toString', { ok: false, reason: 'failed', error: 'unrecognised tvk-hello output: toString' }],
    ['', { ok: false, reason: 'failed', error: 'tvk-hello produced no output' }],
  ])('lets in or not, by the answer %j', async (answer, result) => {
    expect(await answering(answer).verify()).toEqual(result)
  })

  test('lets nobody in after a run that failed, whatever it said', async () => {
    const failed = { ok: false, reason: 'failed' }
    expect(await helloThat('console.log("verified"); process.exitCode = 1').verify()).toEqual(failed)
    // The 70,000 characters go to stderr and exceed the limit of 65,536, so the run fails although
    // stdout holds only a short, complete answer.
    const flood = 'console.log("verified"); console.error("x".repeat(70_000))'
    expect(await helloThat(flood).verify()).toEqual(failed)
    // Ignores SIGTERM and never ends by itself, so the case finishes only if the time limit kills
    // with SIGKILL.
    const endless = 'console.log("verified"); process.on("SIGTERM", () => {}); setInterval(() => {}, 9)'
    expect(await helloThat(endless, 500).verify()).toEqual(failed)
    expect(await helloThat(endless, 500).check()).toMatchObject({ available: false, reason: 'helper-error' })
  })

  test('gets the prompt as one argument, which no shell reads', async () => {
    // Sends the arguments back behind 'error:', since the text after that prefix reaches the
    // result unchanged.
    const echo = helloThat('console.log("error:" + JSON.stringify(process.argv.slice(2)))')
    const prompt = 'unlock "A" & $(touch b)'
    expect(await echo.verify(prompt)).toMatchObject({ error: JSON.stringify(['verify', prompt]) })
  })

  test('is unavailable without its program', async () => {
    const overrides = { platform: 'win32', program: join(homedir(), 'none.exe') } as const
    expect(await checkBiometricAvailability(overrides)).toMatchObject({ reason: 'helper-missing' })
    expect(await requestBiometricVerification('', overrides)).toEqual({ ok: false, reason: 'unavailable' })
  })
})

test('Touch ID lets in, is cancelled or fails', async () => {
  const platform = 'darwin'
  const verify = () => requestBiometricVerification('unlock', { platform })
  // With false, verification has to end before it prompts: `promptTouchID` isn't mocked until
  // later.
  const canPrompt = vi.spyOn(systemPreferences, 'canPromptTouchID').mockReturnValue(false)
  expect(await verify()).toEqual({ ok: false, reason: 'unavailable' })
  expect(await checkBiometricAvailability({ platform })).toMatchObject({ reason: 'device-not-present' })

  canPrompt.mockReturnValue(true)
  const prompt = vi.spyOn(systemPreferences, 'promptTouchID').mockResolvedValueOnce()
  expect(await verify()).toEqual({ ok: true })
  // Spelled with a capital and one l, unlike the reason 'cancelled' that is expected.
  prompt.mockRejectedValueOnce(new Error('Authentication Canceled.'))
  expect(await verify()).toEqual({ ok: false, reason: 'cancelled' })
  prompt.mockRejectedValueOnce(new Error('Biometry is locked out.'))
  expect(await verify()).toEqual({ ok: false, reason: 'failed', error: 'Biometry is locked out.' })
})

test('other systems have no biometric unlock', async () => {
  expect(await checkBiometricAvailability({ platform: 'linux' })).toEqual({
    available: false,
    kind: 'unavailable',
    label: 'Biometric unlock',
    reason: 'unsupported-platform',
  })
})
