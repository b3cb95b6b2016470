import type { OkResult, SuccessResult } from './results.ts'
import type { ShortText } from './texts.ts'
import type { ArtifactSummary } from './workspace.ts'

/** What else is known about an agent when one of its fields is improved. */
export interface EnhanceContext {
  readonly jobTitle?: string
  readonly department?: string
  readonly tone?: string
  readonly outputFormat?: string
  /** The providers that the agent may use. If there are any, only they are asked. */
  readonly allowedProviderIds?: readonly string[]
}

export interface EnhanceRequest {
  readonly content: string
  /** The model that will receive the improved text. */
  readonly targetProvider: string
  readonly targetModel: string
  readonly outputType: 'Text' | 'Code' | 'Image' | 'Audio' | 'Video'
  /** The agent who will do the work. If given, only providers are asked that this agent may use. */
  readonly agentId?: string
  /** Others who may get it instead. */
  readonly otherIds?: readonly string[]
  /** The provider that the user has chosen. If given, only this one is asked. */
  readonly providerId?: string
  /** The model of it that they have chosen. */
  readonly model?: string
  readonly purpose?: 'agent-handoff' | 'workflow-generation'
}

export interface EnhanceResult {
  readonly original: string
  readonly optimized: string
  /** "none" means that no model has answered. `optimized` is then the original text. */
  readonly provider: 'resolved' | 'none'
}

export interface PlatformTaskRequest {
  readonly agentId: string
  readonly platformId: string
  readonly instruction: string
  readonly platformCredentialId: string
  readonly projectId?: string | null
  readonly capabilityId?: string
  /** The provider that the user has chosen. Its model decides what is done in the service. */
  readonly providerId?: string
  /** The model of it that they have chosen. */
  readonly model?: string
}

export interface PlatformTaskResult {
  readonly taskId: string
  readonly success: boolean
  readonly result: string
  readonly artifactPath: string | null
}

/** Decides whether an instruction goes to a connected service or to a model. */
export interface RouteDecision {
  readonly route: 'platform' | 'ai'
  readonly platformId?: string
  readonly platformCredentialId?: string
  readonly confidence: 'high' | 'low'
  readonly reason: string
  readonly method: 'ai' | 'keyword' | 'fallback'
}

export interface MediaRequest {
  readonly agentId: string
  readonly instruction: string
  readonly projectId?: string | null
  /** The full prompt of an approved draft, which is used as it is. The instruction then only says what it is for. */
  readonly prompt?: string
  /** The provider that the user has chosen. */
  readonly providerId?: string
}

/** If length and shape are absent, they are the vendor's usual ones: 8 seconds, wide. */
export interface VideoRequest extends MediaRequest {
  /** The picture that is to be animated. */
  readonly sourceImagePath?: string
  readonly durationSeconds?: number
  readonly aspectRatio?: string
}

/** `taskId` is set once the task exists, also if it has failed. */
export type MediaTaskResult =
  OkResult<{ taskId: string; artifactPath: string }, { taskId?: string }> | NoProvider

/** No configured provider can make this kind of media. */
interface NoProvider {
  readonly ok: false
  readonly friendlyMessage: string
  readonly error?: undefined
}

/** A video's details are kept in the draft until it is made. */
export interface PromptDraftRequest extends VideoRequest {
  readonly outputType: 'image' | 'audio' | 'video'
  /** The draft that is to be changed. */
  readonly refinementContext?: string
  /** What the user asked for in the first draft. */
  readonly wish?: string
}

export interface VideoGenIntent {
  readonly type: 'text-to-video' | 'image-to-video'
  readonly prompt: string
  readonly sourceImagePath?: string
  readonly durationSeconds: number
  readonly aspectRatio: '16:9' | '9:16' | '1:1'
}

/** A tool that the model's vendor itself runs, such as its web search. */
export interface VendorTool {
  readonly type: string
  readonly name: string
}

export const WEB_SEARCH: VendorTool = { type: 'web_search_20250305', name: 'web_search' }

export interface AiRequests {
  /** If provider or model are empty, the application chooses them. */
  'ai:dispatch': (
    taskId: string,
    agentId: string,
    text: string,
    providerId: string,
    model: ShortText,
    tools?: readonly VendorTool[],
    projectId?: string | null,
  ) => SuccessResult<{ result: string }>
  'ai:cancel': (taskId: string) => boolean
  'ai:enhance': (
    field: string,
    currentValue: string,
    context: EnhanceContext,
  ) => SuccessResult<{ value: string }>
  'ai:optimizePrompt': (
    request: EnhanceRequest,
  ) => SuccessResult<EnhanceResult, Pick<EnhanceResult, 'original' | 'optimized'>>

  'agent:detectPlatform': (text: string) => 'github' | 'notion' | 'stripe' | null
  'agent:executePlatformTask': (task: PlatformTaskRequest) => PlatformTaskResult
  /**
   * Only providers that the agent may use get to read the instruction, and those that may get it instead. If
   * `providerId` and `model` are empty, the application chooses.
   */
  'agent:routeTask': (payload: {
    instruction: string
    agentId: string
    otherIds: readonly string[]
    providerId: string
    model: string
    connectedPlatforms: readonly { id: string; platformId: string; name: ShortText }[]
  }) => RouteDecision
  'agent:detectImageIntent': (text: string) => boolean
  'agent:generateImage': (request: MediaRequest) => MediaTaskResult
  'agent:detectAudioIntent': (text: string) => string | null
  'agent:generateAudio': (request: MediaRequest) => MediaTaskResult
  'agent:draftGenerationPrompt': (
    request: PromptDraftRequest,
  ) => OkResult<{ taskId: string }, { taskId?: string }>
  'agent:detectVideoIntent': (payload: {
    text: string
    recentImageArtifacts: readonly ArtifactSummary[]
  }) => VideoGenIntent | null
  'agent:generateVideo': (request: VideoRequest) => MediaTaskResult
}
