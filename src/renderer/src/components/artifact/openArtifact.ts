import { useSyncExternalStore } from 'react'
import type { ArtifactSummary } from '../../../../contract/index.ts'
import { classifyArtifactPath } from '../task/artifactPath.ts'

export interface OpenArtifact {
  readonly path: string
  readonly kind: ReturnType<typeof classifyArtifactPath>
  /** Empty for a picture, a sound or a film. */
  readonly text: string
  readonly origin: Origin | undefined
}

/** Where a file comes from, as lists know it. A text says it itself. */
type Origin = Pick<ArtifactSummary, 'taskText' | 'agentName' | 'createdAt'>

let open: OpenArtifact | null = null
const changed = new Set<() => void>()

/** Shows the file as soon as it is read. Rejects when it is no longer there: return it from the click handler. */
export async function openArtifact(path: string, origin?: Origin): Promise<void> {
  const kind = classifyArtifactPath(path)
  const text = kind === 'text' ? await window.tavik.workspaceFs.readArtifact(path) : ''
  show({ path, kind, text, origin })
}

export const closeArtifact = (): void => show(null)

export const useOpenArtifact = (): OpenArtifact | null => useSyncExternalStore(subscribe, () => open)

function show(artifact: OpenArtifact | null): void {
  open = artifact
  for (const tell of changed) tell()
}

function subscribe(tell: () => void): () => void {
  changed.add(tell)
  return () => changed.delete(tell)
}
