export { registerArtifactHandlers } from './channels.ts'
export { moveArtifactToDeleted } from './deleted.ts'
export {
  classifyArtifactKind,
  findNewestPicture,
  listArtifacts,
  listArtifactsScoped,
} from './list.ts'
export { frontmatter, frontmatterLines, parseFrontmatter, unquoted } from './markdown.ts'
export { tidyArtifacts } from './orphans.ts'
export { ARTIFACTS_DIR, DELETED_ARTIFACTS_DIR, stampOf } from './paths.ts'
export { writeArtifact, writeBinaryArtifact } from './write.ts'
