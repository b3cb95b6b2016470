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

/** The address under which a page gets a file of the workspace. A drive letter loses its colon. */
export function toTavikFileUrl(path: string): string {
  const steps = path.replace(/^([a-z]):/i, '$1').split(/[\\/]/)
  return `tavik-file://${steps.filter(Boolean).map(encodeURIComponent).join('/')}`
}
