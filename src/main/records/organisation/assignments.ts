/*
 * Links agents to projects through a table of id pairs, and reads the links from either side:
 * whole projects for an agent, bare agent ids for a project.
 */
import type { Project } from '../../../contract/index.ts'
import { db } from '../../frame/storage/index.ts'
import { projects } from './projects.ts'

/**
 * Assigning a pair twice leaves the one row and raises no error.
 */
export function assignAgentToProject(agentId: string, projectId: string): void {
  db.run(
    `INSERT INTO agent_project_assignments (agent_id, project_id) VALUES (?, ?)
     ON CONFLICT (agent_id, project_id) DO NOTHING`,
    [agentId, projectId],
  )
}

export function unassignAgentFromProject(agentId: string, projectId: string): void {
  db.run('DELETE FROM agent_project_assignments WHERE agent_id = ? AND project_id = ?', [agentId, projectId])
}

/** The projects of an agent, without archived ones. */
export function getAgentProjects(agentId: string): Project[] {
  // This text follows the conditions of the `where` call, and its placeholder takes the agentId
  // passed as the last argument.
  const assigned = 'AND id IN (SELECT project_id FROM agent_project_assignments WHERE agent_id = ?)'
  return projects.where({ archived: false }, `${assigned} ORDER BY name`, [agentId])
}

export function getProjectAgents(projectId: string): string[] {
  const sql = 'SELECT agent_id FROM agent_project_assignments WHERE project_id = ?'
  return db.all<{ agent_id: string }>(sql, [projectId]).map(assignment => assignment.agent_id)
}
