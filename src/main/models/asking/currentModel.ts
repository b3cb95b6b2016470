import type { ModelInfo } from '../../../contract/index.ts'
import { noModel, onlyInCloud, VendorFailure } from './adapters/failures.ts'
import { type ChatRequest, getKnownModels, type ProviderAdapter } from './adapters/index.ts'
import { isNamedCloud } from './adapters/knownModels.ts'

/** How many models are tried. Some vendors list ones that they don't serve. */
const MOST_TRIED = 5

/** Whether a model runs in the cloud. Some that a server on this computer offers do, too. */
export async function runsInCloud(
  provider: Pick<ProviderAdapter, 'type' | 'listModels'>,
  model: string,
): Promise<boolean> {
  if (provider.type === 'cloud' || isNamedCloud(model)) return true
  const names = [model, `${model}:latest`]
  return (
    model !== '' && (await provider.listModels()).some(({ id, inCloud }) => inCloud && names.includes(id))
  )
}

/**
 * The same provider, asked for a model that it has: the wanted one, or else its default, or else the first that it
 * lists. Vendors end their models, and a provider on this computer often has no default. The choice is kept while the
 * application runs. What a server on this computer would pass on to the cloud is asked only if the user has named it.
 */
export function withCurrentModel(provider: ProviderAdapter, defaultModel: string): ProviderAdapter {
  const chosen = new Map<string, string>()

  async function* modelsFor(
    wanted: string,
    staysLocal: boolean | undefined,
  ): AsyncGenerator<string, void, undefined> {
    const named = new Set([chosen.get(wanted) ?? wanted, defaultModel].filter(Boolean))
    const { type } = provider
    // Whoever has chosen a model on this computer hasn't named the default in the cloud.
    const isHere = type === 'local' && wanted !== '' && !isNamedCloud(wanted)
    for (const model of named) {
      const mayLeave = !staysLocal && (model === wanted || !isHere)
      if (mayLeave || !(await runsInCloud({ type, listModels }, model))) yield model
    }
    const listed = (await listModels()).flatMap(({ id, inCloud }) => (inCloud || named.has(id) ? [] : [id]))
    // Long lists begin with anything; the vendor's usual models are the better choice.
    const usual = getKnownModels(provider.vendor).map(({ id }) => id)
    yield* listed
      .toSorted((a, b) => Number(usual.includes(b)) - Number(usual.includes(a)))
      .slice(0, MOST_TRIED)
  }

  /** A server that is too busy to list its models in time may have some all the same, so it is asked once more. */
  async function listModels(): Promise<ModelInfo[]> {
    const models = await provider.listModels()
    return models.length > 0 || !(await provider.probe()).available ? models : provider.listModels()
  }

  /** Tries the next model only if the vendor refuses this one. Other failures would meet all of them. */
  async function ask<T>(
    wanted: string,
    call: (model: string) => Promise<T>,
    staysLocal?: boolean,
  ): Promise<[answer: T, model: string]> {
    let refusal: unknown
    for await (const model of modelsFor(wanted, staysLocal)) {
      try {
        const answer = await call(model)
        // What else is asked for the wanted model may go where this may not.
        if (staysLocal) return [answer, model]
        if (model !== wanted && chosen.get(wanted) !== model) {
          console.log(
            `[models] ${provider.name} answers with ${model}${wanted && `, since it has no ${wanted}`}`,
          )
        }
        chosen.set(wanted, model)
        return [answer, model]
      } catch (error) {
        if (!(error instanceof VendorFailure) || error.fault !== 'model') throw error
        refusal ??= error
      }
    }
    throw refusal ?? (await whyNone(staysLocal))
  }

  async function whyNone(staysLocal?: boolean): Promise<Error> {
    const { available, reason = 'other', error = '' } = await provider.probe()
    if (!available) return new VendorFailure(reason, error)
    const cloudModel = (await listModels()).find(({ inCloud }) => inCloud)?.id
    return cloudModel ? onlyInCloud(provider.vendor, staysLocal ? '' : cloudModel) : noModel(provider.vendor)
  }

  async function* chat(request: ChatRequest, signal?: AbortSignal): AsyncGenerator<string, void, undefined> {
    signal?.throwIfAborted()
    const begin = async (model: string) => {
      const answer = provider.chat({ ...request, model }, signal)
      return { answer, first: await answer.next() }
    }
    const [{ answer, first }, model] = await ask(request.model, begin, request.staysLocal)
    if (model !== request.model) request.onOtherModel?.(model)
    try {
      if (first.done) return
      yield first.value
      yield* answer
    } finally {
      await answer.return()
    }
  }

  const { id, vendor, name, type } = provider
  return {
    ...{ id, vendor, name, type, chat },
    listModels: () => provider.listModels(),
    isAvailable: () => provider.isAvailable(),
    probe: () => provider.probe(),
    hasModel: model => provider.hasModel(model),
    selectTool:
      provider.selectTool &&
      (async (tools, instruction, wanted, signal, onUsage) => {
        const [choice] = await ask(wanted, async model =>
          provider.selectTool?.(tools, instruction, model, signal, onUsage),
        )
        return choice ?? null
      }),
  }
}
