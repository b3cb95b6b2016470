import type { ActionQuestion } from './questions.ts'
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
  /** The step's own name, for one that is asked for nothing and only gets what others hand to it. */
  readonly name?: string
  readonly workflowName: ShortText
  /** The project that was open when the user started the run. The task itself doesn't belong to it. */
  readonly projectId?: string | null
  /** Set if somebody else has written what the step works with. They may try to give it orders that way. */
  readonly isFromOutside?: boolean
  /** What others have handed to it, as a text alone: without headings that name them, and what was decided about it. */
  readonly plain?: LongText
  /** What a picture was asked for with, before that was retold for its agent. */
  readonly original?: LongText
  /** Set if what it was handed goes on to the next steps, beside its own result: a decision, or a picture. */
  readonly passesOn?: boolean
  /** Set if its answer goes into a mail or a document as it stands. */
  readonly isForReaders?: boolean
  /** Why a text that it was handed ends in the middle, as a sentence. */
  readonly brokenOff?: string
  /** What has started the run, in a few words. These can be anybody's. */
  readonly subject?: string
  readonly sender?: string
  /** How often the user has corrected the step while it waited for their approval. */
  readonly corrected?: number
  /** The branch that the agent of a decision has chosen. */
  readonly branch?: string
  /** The branch that was followed: the user can choose another one than the agent. */
  readonly taken?: string
  /** Only for studies: the agent who learns, and what this step produces, such as "quiz questions". */
  readonly study?: { readonly learner: ShortText; readonly part: string }
}

/** Details about a task. Whoever creates it can add further fields. */
export interface TaskMeta {
  readonly webSearchUsed: boolean
  /** Set if the request may repeat what strangers wrote. */
  readonly isFromOutside?: boolean
  readonly streaming: boolean
  readonly retries: number
  readonly tokensUsed: number
  /** What has done the work, such as "image-generation" or "platform:github". */
  readonly providerUsed?: string
  /** The id of the provider whose model has done the work last. */
  readonly askedProviderId?: string
  /** Why the result is incomplete, as a sentence. */
  readonly cutOff?: string
  /** As `cutOff`, where the answer itself ends in the middle. */
  readonly brokenOff?: string
  /** The kind of media that was asked for. */
  readonly outputType?: string
  readonly step?: TaskStep
  /** Set if a service hasn't answered a request, or never will. A sentence says what that means. */
  readonly unanswered?: string
  /**
   * What the task has changed in services, in short sentences that name the target. Such a task is never repeated
   * without asking.
   */
  readonly changed?: readonly string[]
  /** The question to the user about what a step is going to do in a service. */
  readonly asks?: ActionQuestion
  /** What the task has sent to services to change something there, in full. */
  readonly sent?: readonly Pick<ActionQuestion, 'title' | 'fields'>[]
  /** The status that a deleted task had before. */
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
  /** What a running task waits for and until when, as a sentence. */
  readonly waitsFor?: string
}

/** The project for which a task is done. */
export const projectOf = ({ projectId, meta }: Pick<Task, 'projectId' | 'meta'>): string | null =>
  projectId ?? meta.step?.projectId ?? null

/** Separates what others have handed to a step from what the step has to do with it. */
export const HANDED_ON = '\n\n---\n\n'

type Asked = Pick<Task, 'text' | 'meta'>

/** What a task has to do, without what others have handed to it. */
export const requestOf = ({ text, meta }: Asked): string => meta.step?.request ?? text

/** What others have handed to a task. */
export function inputOf({ text, meta }: Asked): string {
  const end = meta.step ? text.lastIndexOf(HANDED_ON + meta.step.request) : 0
  return text.slice(0, Math.max(0, end))
}

/** If `projectId` is absent, the task belongs to the active project; with null, to none. */
export type NewTaskInput = Pick<Task, 'workspaceId' | 'text' | 'agentId' | 'agentName' | 'agentColor'> &
  Partial<Pick<Task, 'status' | 'pipeline' | 'projectId' | 'workflowRunId' | 'workflowStepOrder'>> & {
    readonly meta?: Partial<TaskMeta>
  }

/** Absent fields keep their value; `meta` is replaced as a whole. */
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

/** What others have handed to a task, as a text that can stand in a mail. */
export const plainInputOf = (task: Asked): string => task.meta.step?.plain ?? inputOf(task)

/** A task's place in a list. `at` is when it has ended, or when it was created if it hasn't. */
export interface TaskPlace {
  readonly id: string
  readonly at: string
}

export interface TaskFilter {
  readonly ids?: readonly string[]
  readonly status?: TaskStatus
  readonly agentId?: string
  readonly limit?: number
  /**
   * For lists that are read in pieces: only tasks after this one. The tasks that have ended last come first. Null is
   * for the first piece.
   */
  readonly past?: TaskPlace | null
  /** Set for long lists. Results are then cut, since they can be long. */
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
  /** The number of tasks by status. */
  'task:count': (workspaceId: string) => Partial<Record<TaskStatus, number>>
  /** The ids of the tasks that contain every word of the query. */
  'task:find': (workspaceId: string, query: string) => string[]
  'task:update': (id: string, patch: TaskPatch) => Task | null
  'task:delete': (id: string) => boolean
  'tasks:softDelete': (taskId: string) => OkResult
  'tasks:restore': (payload: { taskId: string; originalStatus?: TaskStatus }) => OkResult
  'tasks:permanentDelete': (taskId: string) => OkResult
  /** With null, only deleted tasks without a project; if absent, all deleted ones. */
  'tasks:permanentDeleteAllDeleted': (projectId?: string | null) => OkResult
  'tasks:flagIncorrect': (payload: { taskId: string; agentId: string; reason?: string | null }) => OkResult
}

export interface TaskPushes {
  /** The ids of tasks that were added, removed or changed. */
  'task:changed': (ids: readonly string[]) => void
  'task:streamChunk': (chunk: TaskStreamChunk) => void
  'task:thinkingChunk': (chunk: TaskStreamChunk) => void
}
