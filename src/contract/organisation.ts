/*
 * Types the requests that read and change clients, projects, the agents assigned to projects, and
 * the active project. A project refers to its client by `clientId`, and the active context to a
 * project by `projectId`; either can be null. Creating returns the whole record inside an
 * `OkResult`, so `ok` has to be checked before the record is read, while the lists come as plain
 * arrays.
 */
import type { OkResult } from './results.ts'
import type { ShortText } from './texts.ts'

export interface Client {
  readonly id: string
  readonly name: ShortText
  readonly color: ShortText | null
  readonly notes: string | null
  readonly createdAt: string
  readonly archived: boolean
}

export interface Project {
  readonly id: string
  readonly clientId: string | null
  readonly name: ShortText
  readonly description: string | null
  readonly color: ShortText | null
  readonly createdAt: string
  readonly archived: boolean
}

/** Absent fields keep their value. */
export type ClientPatch = Partial<Pick<Client, 'name' | 'color' | 'notes' | 'archived'>>
/**
 * Has no `clientId`, so a project's client can be given in `projects:create` but not changed by
 * `projects:update`. Null is a value here: `{ color: null }` isn't the same as leaving `color`
 * out.
 */
export type ProjectPatch = Partial<Pick<Project, 'name' | 'description' | 'color' | 'archived'>>

export interface ProjectFilter {
  /** With null, only projects without a client. */
  readonly clientId?: string | null
  readonly includeArchived?: boolean
}

/** The project that new tasks belong to. */
export interface ActiveContext {
  readonly projectId: string | null
}

export interface OrganisationRequests {
  'clients:create': (payload: { name: ShortText; color?: ShortText }) => OkResult<{ client: Client }>
  'clients:list': (includeArchived?: boolean) => Client[]
  'clients:update': (payload: { id: string; updates: ClientPatch }) => OkResult

  'projects:create': (payload: {
    name: ShortText
    clientId?: string | null
    color?: ShortText
  }) => OkResult<{ project: Project }>
  'projects:list': (filter?: ProjectFilter) => Project[]
  'projects:update': (payload: { id: string; updates: ProjectPatch }) => OkResult
  'projects:assignAgent': (payload: { agentId: string; projectId: string }) => OkResult
  'projects:unassignAgent': (payload: { agentId: string; projectId: string }) => OkResult
  'projects:getAgentProjects': (agentId: string) => Project[]
  'projects:getProjectAgents': (projectId: string) => string[]

  'context:get': () => ActiveContext
  'context:set': (projectId: string | null) => OkResult
}
