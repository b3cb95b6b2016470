import type { Client, OkResult, Project } from '../../../../contract/index.ts'
import { useAction, useRequest } from '../../../shared/index.ts'
import { useRecords } from '../records/useRecords.ts'

/** Clients and projects, also the deleted ones, and functions to change them. */
export function useOrganisation() {
  const { projects: shared } = useRecords()
  const lists = useRequest(async () => {
    const { clients, projects, workspaces } = window.tavik
    const [all, allProjects, known] = await Promise.all([
      clients.list(true),
      projects.list({ includeArchived: true }),
      workspaces.list(),
    ])
    return { clients: all.filter(isNamed), projects: allProjects.filter(isNamed), home: homeOf(known) }
  })

  /** Makes a change and then reads the lists again, even if it has failed. */
  const change = useAction(async (...steps: (() => Promise<OkResult<{ project?: Project }>>)[]) => {
    try {
      let answer: OkResult<{ project?: Project }> = { ok: true }
      for (const step of steps) {
        answer = await step()
        if (!answer.ok) break
      }
      return answer
    } finally {
      await Promise.all([lists.again(), shared.again()])
    }
  })

  const create = useAction(change.run)

  const projectArchived = (id: string, archived: boolean) => () =>
    window.tavik.projects.update({ id, updates: { archived } })

  return {
    lists: lists.value,
    /** Reads the lists again, since they also change elsewhere. */
    readLists: lists.again,
    error: change.error ?? lists.error,
    isCreating: create.underWay,
    createClient: (name: string) => create.run(() => window.tavik.clients.create({ name })),
    createProject: (name: string, clientId: string | null) =>
      create.run(() => window.tavik.projects.create({ name, clientId })),
    renameProject: (id: string, name: string) =>
      change.run(() => window.tavik.projects.update({ id, updates: { name } })),
    setProjectArchived: (id: string, archived: boolean) => change.run(projectArchived(id, archived)),
    /** Deletes a client or brings it back, together with its projects. */
    setClientArchived(id: string, archived: boolean) {
      const own = lists.value?.projects.filter(each => each.clientId === id && each.archived !== archived)
      return change.run(...(own ?? []).map(each => projectArchived(each.id, archived)), () =>
        window.tavik.clients.update({ id, updates: { archived } }),
      )
    },
    activate: (projectId: string | null) => change.run(() => window.tavik.context.set(projectId)),
  }
}

/** What work without a project is called. If there is only one workspace, its name says nothing. */
const homeOf = ({
  activeRoot,
  workspaces,
}: Awaited<ReturnType<typeof window.tavik.workspaces.list>>): string =>
  (workspaces.length > 1 && workspaces.find(({ root }) => root === activeRoot)?.name) || 'Default Workspace'

const isNamed = ({ id, name }: Client | Project) => id !== '' && name !== ''
