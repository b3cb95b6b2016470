// `openArtifact(path)` shows a stored result in a sheet over the window, from any part of the working layout.

export { ArtifactSheet } from './ArtifactSheet.tsx'
export { openArtifact } from './openArtifact.ts'
