export interface ArtifactText {
  readonly taskId: string
  readonly task: string
  readonly result: string
  readonly agent: string
  readonly agentId: string
  readonly createdAt: string
  /** The agent and the model that have made it. */
  readonly madeBy: string
}

const RESULT = '\n\n## Result\n\n'

/**
 * Splits the text of a stored result into its parts; null for other texts. The task itself may contain the heading that
 * ends it, so only with `request` this is certain.
 */
export function artifactText(text: string, request?: string): ArtifactText | null {
  const [head, values = ''] = /^---\n([\s\S]*?)\n---\n\n## Task\n\n/.exec(text) ?? []
  if (head === undefined) return null
  const isRequest = request !== undefined && text.startsWith(request + RESULT, head.length)
  const end = isRequest ? head.length + request.length : text.indexOf(RESULT, head.length)
  if (end < 0) return null
  const value = (name: string) => new RegExp(`^${name}: (.*)$`, 'm').exec(values)?.[1]?.trim() ?? ''
  return {
    taskId: value('taskId'),
    task: text.slice(head.length, end),
    result: text.slice(end + RESULT.length),
    agent: value('agent'),
    agentId: value('agentId'),
    createdAt: value('createdAt'),
    madeBy: [value('provider'), value('model')].filter(Boolean).join(' · '),
  }
}

/** Puts a text into one block of code. Its fence is longer than any in the text. */
export function asCode(text: string, language: string): string {
  const longest = Math.max(2, ...(text.match(/`+/g) ?? []).map(run => run.length))
  const fence = '`'.repeat(longest + 1)
  return `${fence}${language}\n${text}\n${fence}`
}
