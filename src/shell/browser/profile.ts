import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, readlinkSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { platform } from '../host.ts'

const patience = 3000

/**
 * Prepares a new profile, so that the browser doesn't offer to save passwords. Electron doesn't either, and the
 * application's password must not get there.
 */
export function prepareProfile(profile: string): void {
  const file = join(profile, 'Default', 'Preferences')
  if (existsSync(file)) return
  mkdirSync(join(profile, 'Default'), { recursive: true })
  writeFileSync(file, JSON.stringify({ credentials_enable_service: false }))
}

/**
 * Waits until no other browser uses the profile, and ends one that takes too long. After a crash the old browser may
 * still be closing, and a new one would hand its window over to it and quit.
 */
export async function freeProfile(profile: string): Promise<void> {
  const owner = ownerOf(profile)
  if (owner !== undefined) {
    const deadline = Date.now() + patience
    while (isBrowserOf(owner, profile)) {
      if (Date.now() > deadline) process.kill(owner, 'SIGKILL')
      await pause(20)
    }
  }
  for (const name of ['SingletonLock', 'SingletonSocket', 'SingletonCookie']) {
    rmSync(join(profile, name), { force: true })
  }
}

/**
 * The process that uses a profile. The browser leaves a link of the form `<host>-<process id>`. On Windows, profiles
 * are released by themselves.
 */
function ownerOf(profile: string): number | undefined {
  try {
    const id = Number(readlinkSync(join(profile, 'SingletonLock')).split('-').pop())
    return id > 0 ? id : undefined
  } catch {
    return undefined
  }
}

function isBrowserOf(id: number, profile: string): boolean {
  try {
    const command =
      platform === 'linux'
        ? readFileSync(`/proc/${id}/cmdline`, 'utf8')
        : execFileSync('ps', ['-o', 'command=', '-p', String(id)], { encoding: 'utf8' })
    return command.includes(profile)
  } catch {
    return false
  }
}
