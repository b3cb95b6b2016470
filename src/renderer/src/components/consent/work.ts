/** By caller: what is waiting for the answer. */
const WORK: Readonly<Record<string, string>> = {
  chief: 'your chief’s reply',
  taskRouter: 'choosing where a task runs',
  enhancePrompt: 'improving a prompt',
  'agent:draftExpand': 'drafting a prompt for media',
  'ai:enhance': 'improving an agent’s profile',
  workflowEngine: 'all that is left of a workflow’s run',
  workflowGenerator: 'writing a workflow',
  'meeting-minutes': 'the minutes of a meeting',
}

/** What a caller is doing, in words. Callers of workflows also have an agent's name, after a colon. */
export const workOf = (caller: string): string =>
  WORK[caller] ?? WORK[caller.split(':')[0] ?? ''] ?? 'an agent’s work'
