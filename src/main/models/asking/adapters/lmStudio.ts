import type { ModelInfo } from '../../../../contract/index.ts'
import { getJson } from '../../../frame/http/index.ts'
import { requireRoom } from './messages.ts'
import type { ChatRequest } from './types.ts'

interface Listed {
  readonly type?: string
  readonly key: string
  readonly max_context_length?: number
  readonly loaded_instances?: readonly { readonly config?: { readonly context_length?: number } }[]
}

/**
 * The models that can chat, the loaded ones first, with the room that each was loaded with. Only LM Studio's own
 * interface tells that; null from older versions, which lack it.
 */
export async function lmStudioModels(baseUrl: string): Promise<ModelInfo[] | null> {
  const url = `${baseUrl.replace(/\/(v1\/?)?$/, '')}/api/v1/models`
  const { models } = await getJson<{ models?: readonly Listed[] }>(url, { timeoutMs: 5000 })
  if (!Array.isArray(models)) return null
  const roomOf = ({ loaded_instances: loaded }: Listed) => loaded?.[0]?.config?.context_length
  return (models as Listed[])
    .filter(({ type }) => type !== 'embedding')
    .toSorted((a, b) => Number(Boolean(roomOf(b))) - Number(Boolean(roomOf(a))))
    .map(model => ({
      id: model.key,
      name: model.key,
      contextWindow: roomOf(model) ?? model.max_context_length ?? 8192,
      supportsStreaming: true,
      supportsTools: true,
    }))
}

/** Refuses a request that is longer than the room with which the model was loaded. */
export async function requireLoadedRoom(name: string, request: ChatRequest, baseUrl: string): Promise<void> {
  const models = await lmStudioModels(baseUrl).catch(() => null)
  const model = models?.find(({ id }) => id === request.model)
  if (model) requireRoom(name, request, model.contextWindow)
}
