import { useEffect, useState } from 'react'

const ID = /[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}/g

/** What a proposal is about, in names: the chief's actions take ids, of which nobody knows what they stand for. */
export function useNamed(summary: string): string {
  const [names, setNames] = useState<ReadonlyMap<string, string>>(new Map())
  useEffect(() => {
    const ids = summary.match(ID) ?? []
    if (ids.length > 0) void namesOf(ids).then(setNames)
  }, [summary])

  if (summary === '(no params)') return ''
  return summary
    .replace(ID, id => (names.has(id) ? `“${names.get(id)}”` : id))
    .replace(/(^|, )([a-z]\w*)=/gi, (_, before: string, name: string) => `${before}${label(name)}: `)
}

const label = (name: string) =>
  name.charAt(0).toUpperCase() +
  name
    .slice(1)
    .replace(/(?=[A-Z])/g, ' ')
    .toLowerCase()

async function namesOf(ids: readonly string[]): Promise<ReadonlyMap<string, string>> {
  const { agents, projects, clients, providers, workflows, chief, tasks } = window.tavik
  const lists = await Promise.allSettled([
    agents.list('ws-default'),
    projects.list(),
    clients.list(),
    providers.list(),
    workflows.list(),
    chief
      .listSessions()
      .then(all => all.map(each => ({ id: each.id, name: each.title ?? each.defaultTitle }))),
    ...ids.map(id => tasks.get(id).then(task => (task ? [{ id, name: task.text }] : []))),
  ])
  return new Map(
    lists.flatMap(list =>
      list.status === 'fulfilled' ? list.value.map(({ id, name }): [string, string] => [id, name]) : [],
    ),
  )
}
