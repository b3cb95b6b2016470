import type { ArtifactSummary } from '../../../../contract/index.ts'
import { titleOf } from '../../../../contract/naming.ts'
import { createValue } from '../../lib/value.ts'
import { classifyArtifactPath } from './artifactPath.ts'
import { type ArtifactText, artifactText } from './artifactText.ts'

export interface OpenArtifact {
  readonly path: string
  readonly kind: ReturnType<typeof classifyArtifactPath>
  /** The file's text; empty for a picture, a sound or a video. */
  readonly text: string
  /** The parts of the text, if it is a task's result. */
  readonly parts: ArtifactText | null
  readonly origin: Origin | undefined
}

/** Where a file comes from, as lists know it. Texts say that themselves. */
type Origin = Pick<ArtifactSummary, 'taskText' | 'agentName' | 'agentId' | 'createdAt'>

const open = createValue<OpenArtifact | null>(null)

/** Opens a file in its sheet. Rejects if it is no longer there, so click handlers should return the promise. */
export async function openArtifact(path: string, origin?: Origin): Promise<void> {
  const kind = classifyArtifactPath(path)
  const text = kind === 'text' ? await window.tavik.workspaceFs.readArtifact(path) : ''
  open.set({ path, kind, text, parts: await partsOf(text), origin })
}

async function partsOf(text: string): Promise<ArtifactText | null> {
  const parts = artifactText(text)
  const task = parts && (await window.tavik.tasks.get(parts.taskId))
  const known = task && artifactText(text, task.text)
  return known ? { ...known, task: titleOf(task) } : parts
}

export const closeArtifact = (): void => open.set(null)

export const useOpenArtifact = open.useValue
