/*
 * Connects the skill messages to the sources and to the installed skills. Searching and looking at
 * details only read from the sources; installing fetches the skill again by its id and then writes
 * it for one agent.
 */
import { ExplainedError } from '../../frame/errors/index.ts'
import { handle } from '../../frame/messages/index.ts'
import { doWork } from '../../frame/work/index.ts'
import { getAgent } from '../../records/agents/index.ts'
import { installSkill, listInstalledSkills, readInstalledSkillFile, uninstallSkill } from './installed.ts'
import { configuredSources, sourceNamed, whereSkillsLie } from './sources/index.ts'

export function registerSkillHandlers(): void {
  handle('skills:search', async (query, limit = 20) => {
    const found = await Promise.all(
      configuredSources().map(async source => {
        // The limit holds for each source, so two sources with a limit of 20 can return 40
        // results. If one source fails, the whole search does.
        const results = await source.search(query, limit)
        return results.map(result => ({ ...result, sourceName: source.sourceName }))
      }),
    )
    console.log(`[Skills] search "${query}" → ${found.flat().length} candidate(s)`)
    return found.flat()
  })
  handle('skills:detail', async (sourceName, id, atCommit) => {
    const source = sourceNamed(sourceName)
    return { detail: await source.detail(id, atCommit), audits: await source.audits(id) }
  })
  handle('skills:install', (agentId, sourceName, id, atCommit) =>
    doWork({ name: `Installing the skill “${id}”` }, async signal => {
      const source = sourceNamed(sourceName)
      const detail = await source.detail(id, atCommit, signal)
      const audits = await source.audits(id, signal)
      // Checked after the downloads, since the agent can be removed while they run. `installSkill`
      // follows without another wait, so nothing can come between.
      if (!getAgent(agentId))
        throw new ExplainedError('This agent is gone. Choose another one for the skill.')
      return installSkill(agentId, sourceName, detail, audits)
    }),
  )
  handle('skills:uninstall', uninstallSkill)
  handle('skills:list', listInstalledSkills)
  handle('skills:whereTheyLie', whereSkillsLie)
  handle('skills:readFile', readInstalledSkillFile)
}
