import type { AppWindow } from '../../window.ts'
import type { Figure } from '../figure.ts'
import { openView } from '../openView.ts'
import { school } from '../school.ts'

export default {
  name: 'Opening Approvals with 1,000 module runs and 20,000 answers, against ten runs',
  limit: 1.5,
  rounds: 21,
  async prepare() {
    const many = await school(200, 20)
    const few = await school(2, 20)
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

const open = (main: AppWindow) => openView(main, 'approvals', '[aria-label="Failed module: Basics"]')
