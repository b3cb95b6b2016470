/*
 * Splits workspace channels into three objects: the configuration, the files with their backup,
 * restore and migration, and the list of workspaces. The long operations are started by requests,
 * while their progress arrives on separate channels.
 */
import { removal, request, standing } from './members.ts'

export const workspace = {
  get: request('workspace:get'),
  getConfig: request('workspace:getConfig'),
  updateConfig: request('workspace:updateConfig'),
}

/**
 * Shares the `workspace:` prefix with the object above, so a new channel name must be free in
 * both. Each progress channel is named twice, with `standing` for the on member and `removal` for
 * the off member. The two spellings must agree: if only `onBackupProgress` were renamed,
 * `offBackupProgress` would act on another channel.
 */
export const workspaceFs = {
  listArtifacts: request('workspace:listArtifacts'),
  listArtifactsScoped: request('workspace:listArtifactsScoped'),
  readArtifact: request('workspace:readArtifact'),
  getStats: request('workspace:getStats'),
  openInFinder: request('workspace:openInFinder'),
  listLogs: request('workspace:listLogs'),
  readLog: request('workspace:readLog'),
  openFolder: request('workspace:openFolder'),
  backupStart: request('workspace:backupStart'),
  restorePreview: request('workspace:restorePreview'),
  restoreExecute: request('workspace:restoreExecute'),
  diagnostics: request('workspace:diagnostics'),
  emptyDeletedArtifacts: request('workspace:emptyDeletedArtifacts'),
  onBackupProgress: standing('workspace:backupProgress'),
  onRestoreProgress: standing('workspace:restoreProgress'),
  offBackupProgress: removal('workspace:backupProgress'),
  offRestoreProgress: removal('workspace:restoreProgress'),
  migratePick: request('workspace:migratePick'),
  migratePreFlight: request('workspace:migratePreFlight'),
  migrateExecute: request('workspace:migrateExecute'),
  migrateCleanup: request('workspace:migrateCleanup'),
  onMigrateProgress: standing('workspace:migrateProgress'),
  offMigrateProgress: removal('workspace:migrateProgress'),
}

/**
 * The channels begin with `wsreg:`, not with the object's name.
 */
export const workspaces = {
  list: request('wsreg:list'),
  create: request('wsreg:create'),
  adopt: request('wsreg:adopt'),
  pickDirectory: request('wsreg:pickDirectory'),
  inventory: request('wsreg:inventory'),
  switch: request('wsreg:switch'),
  remove: request('wsreg:remove'),
  destroyFiles: request('wsreg:destroyFiles'),
}
