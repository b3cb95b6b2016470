import type { OkResult } from './results.ts'
import type { LongText, ShortText } from './texts.ts'

export type TaskStatus =
  | 'pending'
  | 'running'
  | 'done'
  | 'error'
  | 'cancelled'
  | 'deleted'
  | 'draft'
  | 'paused_approval'
  | 'paused_decision'
  | 'waiting_join'

/** The step of a workflow that a task carries out. */
export interface TaskStep {
  readonly id: string
  readonly request: string
  readonly workflowName: ShortText
  /** The project that was open when the user started the run. The task itself belongs to none. */
  readonly projectId?: string | null
  /** What it is handed was written by somebody else, who may try to give orders with it. */
  readonly isFromOutside?: boolean
  /** What has started its run, in a few words of whoever wrote it. */
  readonly subject?: string
  /** How often its user has corrected it while it waited for their approval. */
  readonly corrected?: number
  /** What a decision's agent has chosen. */
  readonly branch?: string
  /** Of a study: who learns, and what this step brings, such as "quiz questions". */
  readonly study?: { readonly learner: ShortText; readonly part: string }
}

/** What a task tells of its own run; whoever creates it may add keys of its own. */
export interface TaskMeta {
  readonly webSearchUsed: boolean
  readonly streaming: boolean
  readonly retries: number
  readonly tokensUsed: number
  /** What did the work, such as "image-generation" or "platform:github". */
  readonly providerUsed?: string
  /** The provider whose model did it last. */
  readonly askedProviderId?: string
  /** Of a result that ends in the middle: why, as a sentence. */
  readonly cutOff?: string
  /** The kind of media that was asked for. */
  readonly outputType?: string
  readonly step?: TaskStep
  /** Something was sent to a service whose answer hasn't come, or never will: what that means, as a sentence. */
  readonly unanswered?: string
  /** What it has changed in services so far, each a short sentence that names the target: nothing repeats it unasked. */
  readonly changed?: readonly string[]
  /** What a step waits to do in a service until the user agrees: the whole question. */
  readonly asks?: string
  /** Of a deleted task: what it was before. */
  readonly formerStatus?: TaskStatus
  readonly [key: string]: unknown
}

export interface Task {
  readonly id: string
  readonly workspaceId: string
  readonly text: string
  readonly status: TaskStatus
  readonly agentId: string
  readonly agentName: ShortText
  readonly agentColor: ShortText
  readonly result: LongText
  readonly error: string | null
  readonly artifactPath: string | null
  readonly pipeline: unknown
  readonly createdAt: string
  readonly startedAt: string | null
  readonly completedAt: string | null
  readonly meta: TaskMeta
  readonly projectId: string | null
  readonly workflowRunId: string | null
  readonly workflowStepOrder: number | null
  readonly flagged: boolean
  readonly flagReason: string | null
  /** Of one at work: what it waits for, and until when, as a sentence. */
  readonly waitsFor?: string
}

/** For whose project it is done. */
export const projectOf = ({ projectId, meta }: Pick<Task, 'projectId' | 'meta'>): string | null =>
  projectId ?? meta.step?.projectId ?? null

/** Between what others have handed to a step's task and what it is to do with that. */
export const HANDED_ON = '\n\n---\n\n'

type Asked = Pick<Task, 'text' | 'meta'>

/** What the task asks for, without what others have handed to it. */
export const requestOf = ({ text, meta }: Asked): string => meta.step?.request ?? text

/** What others have handed to it. */
export function inputOf({ text, meta }: Asked): string {
  const end = meta.step ? text.lastIndexOf(HANDED_ON + meta.step.request) : 0
  return text.slice(0, Math.max(0, end))
}

/** Without `projectId` the task belongs to the active project; with null, to none. */
export type NewTaskInput = Pick<Task, 'workspaceId' | 'text' | 'agentId' | 'agentName' | 'agentColor'> &
  Partial<Pick<Task, 'status' | 'pipeline' | 'projectId' | 'workflowRunId' | 'workflowStepOrder'>> & {
    readonly meta?: Partial<TaskMeta>
  }

/** An absent field keeps its value; `meta` is replaced whole. */
export type TaskPatch = Partial<
  Pick<
    Task,
    | 'text'
    | 'status'
    | 'result'
    | 'error'
    | 'artifactPath'
    | 'startedAt'
    | 'completedAt'
    | 'meta'
    | 'flagged'
    | 'flagReason'
  >
>

/** Where a task stands in a list: when it ended, or began where it hasn't. */
export interface TaskPlace {
  readonly id: string
  readonly at: string
}

export interface TaskFilter {
  readonly ids?: readonly string[]
  readonly status?: TaskStatus
  readonly agentId?: string
  readonly limit?: number
  /** For a list that is read in pieces: those that come after this one, the last to have ended first. Null begins it. */
  readonly past?: TaskPlace | null
  /** For long lists: results can be long too, and only their beginnings come along. */
  readonly brief?: boolean
}

/** A piece of text that a model is writing; the last one is empty and `done`. */
export interface TaskStreamChunk {
  readonly taskId: string
  readonly chunk: string
  readonly done: boolean
}

export interface TaskRequests {
  'task:create': (input: NewTaskInput) => Task
  'task:get': (id: string) => Task | null
  'task:list': (workspaceId: string, filter?: TaskFilter) => Task[]
  /** How many there are in each state. */
  'task:count': (workspaceId: string) => Partial<Record<TaskStatus, number>>
  /** The ids of those that say every word of the query. */
  'task:find': (workspaceId: string, query: string) => string[]
  'task:update': (id: string, patch: TaskPatch) => Task | null
  'task:delete': (id: string) => boolean
  'tasks:softDelete': (taskId: string) => OkResult
  'tasks:restore': (payload: { taskId: string; originalStatus?: TaskStatus }) => OkResult
  'tasks:permanentDelete': (taskId: string) => OkResult
  /** Null: the deleted tasks that belong to no project. Absent: all of them. */
  'tasks:permanentDeleteAllDeleted': (projectId?: string | null) => OkResult
  'tasks:flagIncorrect': (payload: { taskId: string; agentId: string; reason?: string | null }) => OkResult
}

export interface TaskPushes {
  /** Those that have come, gone or changed in their records. */
  'task:changed': (ids: readonly string[]) => void
  'task:streamChunk': (chunk: TaskStreamChunk) => void
  'task:thinkingChunk': (chunk: TaskStreamChunk) => void
}
