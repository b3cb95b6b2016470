/*
 * Keeps the default workspace and its settings as rows of two tables. At a start, initWorkspace
 * reads both and inserts what is missing; later reads and patches go through the same two table
 * descriptions, which turn rows into records.
 */
import type { Workspace, WorkspaceConfig, WorkspaceConfigPatch } from '../../../contract/index.ts'
import { DEFAULT_WS_ID } from '../../../contract/workspace.ts'
import { db } from './db.ts'
import { WORKSPACE_PATH } from './root.ts'
import { table, value } from './table.ts'

const DEFAULT_NAME = 'My Workspace'

const workspaces = table<Workspace>('workspaces', {
  id: value(),
  name: value(),
  path: value(),
  createdAt: value(),
  updatedAt: value(),
})

/**
 * Rows are found by workspace_id here, since this record has no id field.
 */
const configs = table<WorkspaceConfig>(
  'workspace_config',
  {
    workspaceId: value(),
    workspaceName: value(),
    workspacePath: value(),
    theme: value(),
    defaultProviderId: value(),
    defaultModel: value(),
    createdAt: value(),
    updatedAt: value(),
  },
  'workspace_id',
)

/** Adds what is missing and changes nothing that exists. */
export function initWorkspace(): { workspace: Workspace; config: WorkspaceConfig } {
  // One transaction for both: if the second insert fails, the first is taken back too.
  return db.transaction(() => {
    const now = new Date().toISOString()
    const times = { createdAt: now, updatedAt: now }
    return {
      workspace: getWorkspace(DEFAULT_WS_ID) ?? addWorkspace(times),
      config: getWorkspaceConfig() ?? addConfig(times),
    }
  })
}

export function getWorkspace(id: string): Workspace | null {
  return workspaces.get(id)
}

export function getWorkspaceConfig(): WorkspaceConfig | null {
  // Any row counts as the settings, so initWorkspace adds none where one exists.
  return configs.first('LIMIT 1')
}

/** Answers null where there are no settings. */
export function updateWorkspaceConfig(patch: WorkspaceConfigPatch): WorkspaceConfig | null {
  const config = getWorkspaceConfig()
  if (!config) return null
  // Null clears a field, undefined keeps it. The new updatedAt stands last to win over one in the
  // patch, and makes even an empty patch write.
  return configs.update(config.workspaceId, { ...patch, updatedAt: new Date().toISOString() })
}

type Times = Pick<Workspace, 'createdAt' | 'updatedAt'>

function addWorkspace(times: Times): Workspace {
  return workspaces.insert({ id: DEFAULT_WS_ID, name: DEFAULT_NAME, path: WORKSPACE_PATH, ...times })
}

function addConfig(times: Times): WorkspaceConfig {
  return configs.insert({
    workspaceId: DEFAULT_WS_ID,
    workspaceName: DEFAULT_NAME,
    workspacePath: WORKSPACE_PATH,
    theme: 'dark',
    defaultProviderId: null,
    defaultModel: null,
    ...times,
  })
}
