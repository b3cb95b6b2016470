import { db } from '../db.ts'
import { agents, setAsideUnfitAgents } from './agents.ts'
import { chief } from './chief.ts'
import { connections } from './connections.ts'
import { control } from './control.ts'
import { education } from './education.ts'
import { governance } from './governance.ts'
import { meetings } from './meetings.ts'
import { skills } from './skills.ts'
import { tasks } from './tasks.ts'
import { workflows } from './workflows.ts'
import { workspace } from './workspace.ts'

/**
 * Creates the tables, or brings those of an earlier version up to date. Every start runs every step, so a step
 * touches only what still needs it. All or nothing: a step that fills a column it has just added gets no second try.
 */
export function runMigrations(): void {
  setAsideUnfitAgents()
  db.transaction(() => {
    workspace()
    agents()
    tasks()
    workflows()
    connections()
    governance()
    chief()
    control()
    meetings()
    skills()
    education()
  })
}
