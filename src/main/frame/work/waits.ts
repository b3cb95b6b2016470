type Follower = (taskId: string) => unknown

/** What tasks at work wait for, as sentences, by their ids. */
const waits = new Map<string, string>()
const followers: Follower[] = []

export const waitOf = (taskId: string): string | undefined => waits.get(taskId)

/** Says why the task waits; null once it goes on. */
export function tellWait(taskId: string, sentence: string | null): void {
  if ((waits.get(taskId) ?? null) === sentence) return
  if (sentence) waits.set(taskId, sentence)
  else waits.delete(taskId)
  for (const follow of followers) follow(taskId)
}

/** Calls back when a task begins to wait or goes on. */
export function followWaits(follow: Follower): void {
  followers.push(follow)
}
