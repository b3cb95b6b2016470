import type { AppWindow } from '../../window.ts'
import type { Figure } from '../figure.ts'
import { openView } from '../openView.ts'
import { school } from '../school.ts'

export default {
  // As many as the view draws at first, so that the difference is what years add.
  name: 'Opening Teach with 100 curricula and 2,000 answers, against 16',
  limit: 1.5,
  rounds: 21,
  async prepare() {
    const many = await school(100)
    const few = await school(16)
    return {
      ours: () => open(many.main),
      bare: () => open(few.main),
      async end() {
        await many.end()
        await few.end()
      },
    }
  },
} satisfies Figure

/** The view is complete with the answers of its first module, which appear last. */
const open = (main: AppWindow) => openView(main, 'teach', '[data-tvk-control^="teach.attempt."]')
