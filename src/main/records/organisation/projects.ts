import { randomUUID } from 'node:crypto'
import type { Project, ProjectFilter, ProjectPatch } from '../../../contract/index.ts'
import { flag, table, value } from '../../frame/storage/index.ts'

export const projects = table<Project>('projects', {
  id: value(),
  clientId: value(),
  name: value(),
  description: value(),
  color: value(),
  createdAt: value(),
  archived: flag(),
})

export function createProject(name: string, clientId: string | null = null, color?: string): Project {
  return projects.insert({ id: randomUUID(), clientId, name, color })
}

export const getProject = (id: string): Project | null => projects.get(id)

export function listProjects({ clientId, includeArchived }: ProjectFilter = {}): Project[] {
  return projects.where({ clientId, archived: includeArchived ? undefined : false }, 'ORDER BY name')
}

export function updateProject(id: string, updates: ProjectPatch): void {
  projects.update(id, updates)
}
