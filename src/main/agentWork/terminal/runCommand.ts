import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import type { Readable } from 'node:stream'
import { powerShell } from '../../frame/desktopAccess/index.ts'
import { messageOf } from '../../frame/errors/index.ts'

const TIME_LIMIT_MS = 60_000
const MOST_OUTPUT = 2 * 1024 * 1024

export interface CommandEnd {
  readonly stdout: string
  readonly stderr: string
  readonly exitCode: number
}

interface CommandLimits {
  readonly timeLimitMs?: number
  /** Variables that are added to those of this process. */
  readonly env?: NodeJS.ProcessEnv
}

/**
 * Runs a line in the system's command shell. When it ends for any reason, all that it has started ends too, also if
 * this application does. A failure of any kind is an exit code with its text.
 */
export async function runCommand(
  command: string,
  cwd: string,
  cancelled: AbortSignal,
  { timeLimitMs = TIME_LIMIT_MS, env }: CommandLimits = {},
): Promise<CommandEnd> {
  if (!existsSync(cwd)) return failed(`The folder “${cwd}” doesn’t exist, so nothing was run.`)
  try {
    return await untilEnd(startShell(command, cwd, env), cancelled, timeLimitMs)
  } catch (error) {
    return failed(`The command could not be started: ${messageOf(error)}`)
  }
}

const failed = (stderr: string): CommandEnd => ({ stdout: '', stderr, exitCode: 1 })

async function untilEnd(
  child: ChildProcess,
  cancelled: AbortSignal,
  timeLimitMs: number,
): Promise<CommandEnd> {
  let why = ''
  const stop = (reason: string) => {
    why ||= `\n${reason} It and all that it had started were ended.`
    endAll(child)
  }
  const tooMuch = () => stop('The command wrote more than 2 MB.')
  const [stdout, stderr] = [collect(child.stdout, tooMuch), collect(child.stderr, tooMuch)]
  const cancel = () => stop('The command was cancelled.')
  const late = setTimeout(() => stop(`The command took over ${timeLimitMs / 1000} seconds.`), timeLimitMs)
  cancelled.addEventListener('abort', cancel)
  // Ends what the command has left in the background, which would go on unseen.
  child.on('exit', () => endAll(child))
  try {
    const [code] = await once(child, 'close')
    return { stdout: stdout(), stderr: stderr() + why, exitCode: why ? 1 : (code ?? 1) }
  } finally {
    clearTimeout(late)
    cancelled.removeEventListener('abort', cancel)
  }
}

function collect(stream: Readable | null, tooMuch: () => void): () => string {
  const pieces: Buffer[] = []
  let size = 0
  stream?.on('data', (piece: Buffer) => {
    pieces.push(piece.subarray(0, Math.max(0, MOST_OUTPUT - size)))
    size += piece.length
    if (size > MOST_OUTPUT) tooMuch()
  })
  return () => Buffer.concat(pieces).toString()
}

/**
 * Runs a command on macOS and Linux beside a process that waits at a pipe. The pipe closes when this application ends,
 * and that process then ends all others of the group.
 */
const GUARDED = '{ read -r _ <&3; kill -9 0; } >/dev/null 2>&1 & exec 3<&-; exec /bin/sh -c "$1"'

/**
 * Runs a command on Windows as a job, which ends all its processes when nobody holds it any more. Only the process that
 * runs this script does.
 */
const IN_A_JOB = `$ErrorActionPreference = 'Stop'
$ProgressPreference = 'SilentlyContinue'
Add-Type -Namespace Tvk -Name Job -MemberDefinition '
[DllImport("kernel32.dll")] public static extern System.IntPtr CreateJobObject(System.IntPtr a, string name);
[DllImport("kernel32.dll")] public static extern bool SetInformationJobObject(System.IntPtr job, int kind, byte[] limits, int size);
[DllImport("kernel32.dll")] public static extern bool AssignProcessToJobObject(System.IntPtr job, System.IntPtr process);
[DllImport("kernel32.dll")] public static extern System.IntPtr GetCurrentProcess();'
$limits = New-Object byte[] 144
$limits[17] = 0x20
$job = [Tvk.Job]::CreateJobObject([IntPtr]::Zero, [NullString]::Value)
if (-not [Tvk.Job]::SetInformationJobObject($job, 9, $limits, 144)) { throw 'No job' }
if (-not [Tvk.Job]::AssignProcessToJobObject($job, [Tvk.Job]::GetCurrentProcess())) { throw 'No job' }
[Console]::OutputEncoding = [Text.Encoding]::UTF8
$start = New-Object Diagnostics.ProcessStartInfo $env:ComSpec, ('/d /s /c "' + $env:TVK_COMMAND + '"')
$start.UseShellExecute = $false
$start.EnvironmentVariables.Remove('TVK_COMMAND')
$command = [Diagnostics.Process]::Start($start)
$command.WaitForExit()
exit $command.ExitCode`

/** Without this, PowerShell writes its own messages as XML. */
const PLAINLY = ['-NoProfile', '-NonInteractive', '-OutputFormat', 'Text']

function startShell(command: string, cwd: string, env?: NodeJS.ProcessEnv): ChildProcess {
  if (process.platform !== 'win32') {
    const stdio = ['ignore', 'pipe', 'pipe', 'pipe'] as const
    return spawn('/bin/sh', ['-c', GUARDED, 'sh', command], {
      cwd,
      env: { ...process.env, ...env },
      detached: true,
      stdio: [...stdio],
    })
  }
  const script = Buffer.from(IN_A_JOB, 'utf16le').toString('base64')
  return spawn(powerShell(), [...PLAINLY, '-EncodedCommand', script], {
    cwd,
    // The last variable keeps Windows from starting a program of this folder in place of the real one, such as git.
    env: { ...process.env, ...env, TVK_COMMAND: command, NoDefaultCurrentDirectoryInExePath: '1' },
    windowsHide: true,
    stdio: ['ignore', 'pipe', 'pipe'],
  })
}

function endAll(child: ChildProcess): void {
  if (process.platform === 'win32') {
    child.kill('SIGKILL')
    return
  }
  try {
    process.kill(-Number(child.pid), 'SIGKILL')
  } catch {
    // All processes have already ended.
  }
}
