type ArtifactKind = 'image' | 'audio' | 'video' | 'text'

/** The kinds of files by extension, as the main process has them. */
const KINDS: Readonly<Record<string, ArtifactKind>> = {
  png: 'image',
  jpg: 'image',
  jpeg: 'image',
  webp: 'image',
  gif: 'image',
  mp3: 'audio',
  wav: 'audio',
  ogg: 'audio',
  mp4: 'video',
  webm: 'video',
  mov: 'video',
}

export const classifyArtifactPath = (path: string | null): ArtifactKind =>
  KINDS[path?.split('.').at(-1)?.toLowerCase() ?? ''] ?? 'text'

export const basename = (path: string) => path.split(/[\\/]/).at(-1) ?? path
