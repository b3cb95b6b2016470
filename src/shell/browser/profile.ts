import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, readlinkSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { platform } from '../host.ts'

const patience = 3000

/** A new profile offers to keep no password: Electron doesn't, and the application's own must not get there. */
export function prepareProfile(profile: string): void {
  const file = join(profile, 'Default', 'Preferences')
  if (existsSync(file)) return
  mkdirSync(join(profile, 'Default'), { recursive: true })
  writeFileSync(file, JSON.stringify({ credentials_enable_service: false }))
}

/**
 * After a crash the browser of the last run may still be ending and hold its profile. A new one would
 * hand its window over to it and go, so the old one is waited for, and ended when it takes long.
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

/** The browser leaves a link that reads `<host>-<process id>`. Windows frees a profile by itself. */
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
