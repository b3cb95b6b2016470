import { refusal } from '../../http/index.ts'
import { googleAddress, VERSIONS } from '../google.ts'
import { httpsRequest, readJson } from '../httpsRequest.ts'

/** The ways to ask for a video, the best first. */
const METHODS = ['generateVideo', 'predictLongRunning', 'generateVideoOperation'] as const

export interface ModelChoice {
  /** Begins with "models/". */
  readonly modelId: string
  readonly method: (typeof METHODS)[number]
}

interface Listing {
  readonly models?: readonly { readonly name?: string; readonly supportedGenerationMethods?: string[] }[]
}

/** The first model that makes videos for this key, or null. Fails when Google shows no models at all. */
export async function findVideoModel(apiKey: string): Promise<ModelChoice | null> {
  let failure: unknown
  let listed = false
  for (const version of VERSIONS) {
    const url = googleAddress(version, 'models', apiKey, { pageSize: '100' })
    const answer = await httpsRequest(url)
    try {
      if (answer.status !== 200) throw refusal(url, answer.status, answer.body.toString())
      const choice = choose(readJson<Listing>('Google', answer))
      if (choice) return choice
      listed = true
    } catch (error) {
      failure ??= error
    }
  }
  if (!listed) throw failure
  return null
}

function choose({ models = [] }: Listing): ModelChoice | null {
  for (const { name = '', supportedGenerationMethods: methods = [] } of models) {
    const isVeo = /veo/i.test(name)
    if (!isVeo && !/video/i.test(name)) continue
    const method = METHODS.find(one => methods.includes(one)) ?? (isVeo && METHODS[0])
    if (method) return { modelId: name.startsWith('models/') ? name : `models/${name}`, method }
  }
  return null
}
