/*
 * Measures how long a task takes from its dispatch until the request arrives at the vendor, once
 * for an agent with 50 skills and once for one without. The vendor runs in this process and notes
 * the moment of arrival, while the page notes the moment of dispatch. Both sides share that one
 * variable, so their rounds must not overlap.
 */
import { startApp } from '../../app.ts'
import { hire } from '../../hire.ts'
import { startVendors } from '../../vendors/index.ts'
import type { Figure } from '../figure.ts'

const SKILLS = 50

export default {
  name: 'A task’s request at the vendor with 50 skills installed, against none',
  limit: 1.3,
  rounds: 101,
  async prepare() {
    const vendors = await startVendors()
    let reached = 0
    vendors.ollama.always(() => {
      // Page and test process each count from their own time origin. Adding it gives both a time
      // since the epoch, so they can be subtracted.
      reached = performance.timeOrigin + performance.now()
      return 'Said.'
    })
    const app = await startApp({ addresses: vendors.addresses })
    const ids = Array.from({ length: SKILLS }, (_, index) => `forms-${index}`)
    for (const id of ids) {
      const header = `---\nname: ${id}\ndescription: Fills in the forms of customer ${id}\n---\n`
      // Each text has 200 lines of 23 characters, so 50 skills hold 230,000 characters besides
      // their headers.
      app.home.write(
        `DuvevOV/config/local-skills/${id}/SKILL.md`,
        header + 'Read all fields first.\n'.repeat(200),
      )
    }
    await hire(await app.window(), { Ada: 'autonomous', Bo: 'autonomous' })
    const { page } = await app.window()
    const [skilled = '', plain = ''] = await page.evaluate(async skills => {
      const { agents, skillsLib } = window.tavik
      const hired = (await agents.list('ws-default')).map(({ id }) => id)
      // The first agent listed gets all skills, the second none.
      for (const id of skills) await skillsLib.install(hired[0] ?? '', 'local-folder', id)
      return hired
    }, ids)

    const reaches = async (agentId: string) => {
      const begun = await page.evaluate(async agentId => {
        const { ai, tasks } = window.tavik
        const text = 'Write a letter'
        const task = { workspaceId: 'ws-default', text, agentId, agentName: 'Ada', agentColor: '' }
        const { id } = await tasks.create(task)
        const begin = performance.timeOrigin + performance.now()
        const answer = await ai.dispatch(id, agentId, text, '', '')
        // Without an answer, `reached` could still hold the time of an earlier round.
        if (!answer.success) throw new Error(answer.error)
        return begin
      }, agentId)
      return reached - begun
    }
    return {
      ours: () => reaches(skilled),
      bare: () => reaches(plain),
      async end() {
        await app.quit()
        app.home.remove()
        vendors.stop()
      },
    }
  },
} satisfies Figure
