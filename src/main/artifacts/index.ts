export { moveArtifactToDeleted } from './deleted.ts'
export { ARTIFACTS_DIR, artifactFile, DELETED_ARTIFACTS_DIR } from './paths.ts'
