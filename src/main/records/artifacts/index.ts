export { registerArtifactHandlers } from './channels.ts'
export { moveArtifactToDeleted } from './deleted.ts'
export {
  authorOfPicture,
  classifyArtifactKind,
  listArtifacts,
  listArtifactsScoped,
  listPictures,
} from './list.ts'
export { frontmatter, frontmatterLines, parseFrontmatter, unquotedValue } from './markdown.ts'
export { noteNewestTask, tidyArtifacts } from './orphans.ts'
export { ARTIFACTS_DIR, DELETED_ARTIFACTS_DIR, stampOf } from './paths.ts'
export { writeArtifact, writeBinaryArtifact } from './write.ts'
