/*
 * Compares starts on two stored workspaces that differ in their workflow runs. Both have the same
 * 1,000 ordinary tasks; two steps for each run add 20,000 tasks on one side and 20 on the other.
 */
import type { Figure } from '../figure.ts'
import { paintedAfter } from '../painted.ts'
import { homeWithRuns } from '../usedHome.ts'

export default {
  name: 'Start to first painted page with 10,000 workflow runs stored, against ten',
  limit: 1.2,
  rounds: 9,
  async prepare() {
    const many = await homeWithRuns(10_000)
    const few = await homeWithRuns(10)
    return {
      ours: () => paintedAfter({ home: many }),
      bare: () => paintedAfter({ home: few }),
      async end() {
        many.remove()
        few.remove()
      },
    }
  },
} satisfies Figure
