type ArtifactKind = 'image' | 'audio' | 'video' | 'text'

/** As the main process serves them. */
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
