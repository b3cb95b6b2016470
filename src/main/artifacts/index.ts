export { registerArtifactHandlers } from './channels.ts'
export { emptyDeletedArtifacts, moveArtifactToDeleted, resolveNonColliding } from './deleted.ts'
export { classifyArtifactKind, listArtifacts, listArtifactsScoped } from './list.ts'
export { extractTaskText, frontmatterLines, parseFrontmatter } from './markdown.ts'
export { migrateOrphanedArtifactsToDeleted, tidyArtifacts, walkFilesRecursive } from './orphans.ts'
export { ARTIFACTS_DIR, artifactFile, DELETED_ARTIFACTS_DIR, resolveArtifactScopeDir } from './paths.ts'
export { getWorkspaceStats, readArtifact } from './read.ts'
export {
  type ArtifactMeta,
  type MediaArtifactMeta,
  writeArtifact,
  writeBinaryArtifact,
} from './write.ts'
