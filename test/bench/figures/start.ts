/*
 * Starts the application and a bare one in turn and compares the time to their first paint. Each
 * side keeps one home folder for all rounds, so later starts find what earlier ones left.
 */
import { emptyHome } from '../../home.ts'
import { BARE } from '../bare.ts'
import type { Figure } from '../figure.ts'
import { paintedAfter } from '../painted.ts'

export default {
  name: 'Start to first painted page, against an empty window',
  limit: 1.5,
  rounds: 7,
  async prepare() {
    const homes = { ours: emptyHome(), bare: emptyHome() }
    return {
      ours: () => paintedAfter({ home: homes.ours }),
      bare: () => paintedAfter({ home: homes.bare, main: BARE }),
      async end() {
        homes.ours.remove()
        homes.bare.remove()
      },
    }
  },
} satisfies Figure
