import type { ScopedArtifactSummary } from '../../../../../contract/index.ts'

/** So many of each project, and of those without one. */
const MOST = 200

/** The results of all projects, the newest first. Texts lie in one folder; media lie with their project. */
export async function listResults(): Promise<ScopedArtifactSummary[]> {
  const { projects, workspaceFs } = window.tavik
  const ids = [null, ...(await projects.list()).map(project => project.id)]
  const lists = await Promise.all(ids.map(id => workspaceFs.listArtifactsScoped(id, MOST)))
  return lists.flat().sort((a, b) => (a.createdAt < b.createdAt ? 1 : -1))
}
