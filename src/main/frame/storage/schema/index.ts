import { db } from '../db.ts'
import { prepareAgentTables, setAsideUnfitAgents } from './agents.ts'
import { prepareChiefTables } from './chief.ts'
import { prepareConnectionTables } from './connections.ts'
import { prepareControlTables } from './control.ts'
import { prepareEducationTables } from './education.ts'
import { prepareGovernanceTables } from './governance.ts'
import { prepareMeetingTables } from './meetings.ts'
import { prepareSkillTables } from './skills.ts'
import { prepareTaskTables } from './tasks.ts'
import { prepareWorkflowTables } from './workflows.ts'
import { prepareWorkspaceTables } from './workspace.ts'

/**
 * Creates the tables, or brings those of an earlier version up to date. Every start runs every step, so a step
 * touches only what still needs it. All or nothing: a step that fills a column it has just added gets no second try.
 */
export function runMigrations(): void {
  setAsideUnfitAgents()
  db.transaction(() => {
    prepareWorkspaceTables()
    prepareAgentTables()
    prepareTaskTables()
    prepareWorkflowTables()
    prepareConnectionTables()
    prepareGovernanceTables()
    prepareChiefTables()
    prepareControlTables()
    prepareMeetingTables()
    prepareSkillTables()
    prepareEducationTables()
  })
}
