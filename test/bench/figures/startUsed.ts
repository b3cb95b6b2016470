/*
 * Compares starts on a large and a small workspace: 45,000 tasks, 135,000 events and 8,000 notes
 * against 1,000, 1,000 and 100. Both are filled before the first round, so filling them isn't
 * measured.
 */
import type { Figure } from '../figure.ts'
import { paintedAfter } from '../painted.ts'
import { DAYS, usedHome, YEARS } from '../usedHome.ts'

export default {
  name: 'Start to first painted page after years of work, against the first week',
  limit: 1.2,
  rounds: 9,
  async prepare() {
    const long = await usedHome(YEARS)
    const short = await usedHome(DAYS)
    return {
      ours: () => paintedAfter({ home: long }),
      bare: () => paintedAfter({ home: short }),
      async end() {
        long.remove()
        short.remove()
      },
    }
  },
} satisfies Figure
