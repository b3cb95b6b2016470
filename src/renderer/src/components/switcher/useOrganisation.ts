import type { Client, OkResult, Project } from '../../../../contract/index.ts'
import { useAction, useRequest } from '../../../shared/index.ts'

/** Clients and projects, the deleted ones included, and what can be done with them. */
export function useOrganisation() {
  const lists = useRequest(async () => {
    const { clients, projects, workspaces } = window.tavik
    const [all, allProjects, known] = await Promise.all([
      clients.list(true),
      projects.list({ includeArchived: true }),
      workspaces.list(),
    ])
    return { clients: all.filter(isNamed), projects: allProjects.filter(isNamed), home: homeOf(known) }
  })

  /** Whatever becomes of a change, the lists then show what is stored. */
  const change = useAction(async (...steps: (() => Promise<OkResult<{ project?: Project }>>)[]) => {
    try {
      let answer: OkResult<{ project?: Project }> = { ok: true }
      for (const step of steps) {
        answer = await step()
        if (!answer.ok) break
      }
      return answer
    } finally {
      await lists.again()
    }
  })

  const projectArchived = (id: string, archived: boolean) => () =>
    window.tavik.projects.update({ id, updates: { archived } })

  return {
    lists: lists.value,
    /** They also change elsewhere. */
    readLists: lists.again,
    error: change.error ?? lists.error,
    underWay: change.underWay,
    createClient: (name: string) => change.run(() => window.tavik.clients.create({ name })),
    createProject: (name: string, clientId: string | null) =>
      change.run(() => window.tavik.projects.create({ name, clientId })),
    renameProject: (id: string, name: string) =>
      change.run(() => window.tavik.projects.update({ id, updates: { name } })),
    setProjectArchived: (id: string, archived: boolean) => change.run(projectArchived(id, archived)),
    /** Its projects go and come back with it. */
    setClientArchived(id: string, archived: boolean) {
      const own = lists.value?.projects.filter(each => each.clientId === id && each.archived !== archived)
      return change.run(...(own ?? []).map(each => projectArchived(each.id, archived)), () =>
        window.tavik.clients.update({ id, updates: { archived } }),
      )
    },
    activate: (projectId: string | null) => change.run(() => window.tavik.context.set(projectId)),
  }
}

/** What work without a project is called: a single workspace needs no name of its own. */
const homeOf = ({
  activeRoot,
  workspaces,
}: Awaited<ReturnType<typeof window.tavik.workspaces.list>>): string =>
  (workspaces.length > 1 && workspaces.find(({ root }) => root === activeRoot)?.name) || 'Default Workspace'

const isNamed = ({ id, name }: Client | Project) => id !== '' && name !== ''
