/*
 * Offers the artifact lists, file reading, statistics and the emptying of deleted artifacts as
 * message channels, some with an empty answer as fallback.
 */
import { handle, handleOk, handleOr } from '../../frame/messages/index.ts'
import { emptyDeletedArtifacts } from './deleted.ts'
import { listAllArtifacts, listArtifacts, listArtifactsScoped } from './list.ts'
import { getWorkspaceStats, readArtifact, readPicture } from './read.ts'

const NO_STATS = { artifactCount: 0, artifactBytes: 0, logCount: 0, logBytes: 0 }

export function registerArtifactHandlers(): void {
  handleOr('workspace:listArtifacts', () => [], listArtifacts)
  handleOr('workspace:listArtifactsScoped', () => [], listArtifactsScoped)
  // Only the limit is passed on; if it is undefined, the list's own default of 50 applies.
  handle('workspace:listAllArtifacts', limit => listAllArtifacts(limit))
  handle('workspace:readArtifact', readArtifact)
  handle('workspace:readPicture', readPicture)
  handleOr('workspace:getStats', () => NO_STATS, getWorkspaceStats)
  handleOk('workspace:emptyDeletedArtifacts', () => ({ count: emptyDeletedArtifacts() }))
}
