import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { emptyHome, type Home } from './home.ts'

const CHANGES = ['chmodSync', 'copyFileSync', 'mkdirSync', 'renameSync', 'rmSync', 'writeFileSync'] as const

/** Does work on files until the process is killed, if it is. */
type UntilKilled = (work: () => unknown) => Promise<void>

/**
 * Repeats a test and kills the work in it at another point each time: before the first change of a file or folder,
 * before the second, and so on. In the last round it isn't killed. As after `kill -9`, nothing is cleaned up, and of a
 * file that was being copied there is only the beginning.
 */
export async function killEverywhere(
  check: (home: Home, untilKilled: UntilKilled) => Promise<void>,
): Promise<void> {
  for (let killAt = 1, isKilled = true; isKilled; killAt++) {
    const home = emptyHome()
    try {
      await check(home, async work => {
        isKilled = await endAt(killAt, work)
      })
    } catch (error) {
      throw new Error(`Killed before change ${killAt}`, { cause: error })
    } finally {
      home.remove()
    }
    if (killAt === 1 && !isKilled) throw new Error('It changes nothing.')
  }
}

async function endAt(killAt: number, work: () => unknown): Promise<boolean> {
  const { writeFileSync } = fs
  const originals = CHANGES.map(name => [name, fs[name]] as const)
  let changes = 0
  for (const [name, change] of originals) {
    const counted = (...args: unknown[]) => {
      if (++changes >= killAt) {
        if (changes === killAt && name === 'copyFileSync') writeFileSync(String(args[1]), '')
        throw new Error('Killed')
      }
      return Reflect.apply(change, fs, args)
    }
    Object.assign(fs, { [name]: counted })
  }
  syncBuiltinESMExports()
  try {
    await work()
  } catch (error) {
    if (changes < killAt) throw error
  } finally {
    Object.assign(fs, Object.fromEntries(originals))
    syncBuiltinESMExports()
  }
  return changes >= killAt
}
