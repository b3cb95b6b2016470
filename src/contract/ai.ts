import type { OkResult, SuccessResult } from './results.ts'
import type { ShortText } from './texts.ts'
import type { ArtifactSummary } from './workspace.ts'

/** What the improvement of one field of an agent may lean on. */
export interface EnhanceContext {
  readonly jobTitle?: string
  readonly department?: string
  readonly tone?: string
  readonly outputFormat?: string
  /** Those that the agent may use: then only they are asked. */
  readonly allowedProviderIds?: readonly string[]
}

export interface EnhanceRequest {
  readonly content: string
  /** The model that will receive the improved text. */
  readonly targetProvider: string
  readonly targetModel: string
  readonly outputType: 'Text' | 'Code' | 'Image' | 'Audio' | 'Video'
  /** Whose work it is for: then only the providers that this agent may use are asked. */
  readonly agentId?: string
  /** The one that was chosen for it by hand: then no other is asked. */
  readonly providerId?: string
  readonly purpose?: 'agent-handoff' | 'workflow-generation'
}

export interface EnhanceResult {
  readonly original: string
  readonly optimized: string
  /** "none": no model answered, and `optimized` is the original. */
  readonly provider: 'resolved' | 'none'
}

export interface PlatformTaskRequest {
  readonly agentId: string
  readonly platformId: string
  readonly instruction: string
  readonly platformCredentialId: string
  readonly projectId?: string | null
  readonly capabilityId?: string
  /** The one that the user chose by hand, whose model settles what is done. */
  readonly providerId?: string
}

export interface PlatformTaskResult {
  readonly taskId: string
  readonly success: boolean
  readonly result: string
  readonly artifactPath: string | null
}

/** Whether a connected service or a model takes an instruction. */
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
  /** A released draft, which is made as it stands. The instruction then only names what it is for. */
  readonly prompt?: string
  /** The one that the user chose by hand. */
  readonly providerId?: string
}

/** What is absent follows the vendor's usual form: 8 seconds, wide. */
export interface VideoRequest extends MediaRequest {
  /** The picture that is to move. */
  readonly sourceImagePath?: string
  readonly durationSeconds?: number
  readonly aspectRatio?: string
}

/** `taskId` is there once the task exists, whatever became of it. */
export type MediaTaskResult =
  OkResult<{ taskId: string; artifactPath: string }, { taskId?: string }> | NoProvider

/** No configured provider can make this kind of media. */
interface NoProvider {
  readonly ok: false
  readonly friendlyMessage: string
  readonly error?: undefined
}

/** What is known of a video beside its prompt waits in the draft's record. */
export interface PromptDraftRequest extends VideoRequest {
  readonly outputType: 'image' | 'audio' | 'video'
  /** The draft that is to be refined. */
  readonly refinementContext?: string
  /** What the first draft was asked for with. */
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
  /** An empty provider or model is left to the application. */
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
  /** Who is going to do it decides who reads it; an empty provider is left to the application. */
  'agent:routeTask': (payload: {
    instruction: string
    agentId: string
    providerId: string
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
