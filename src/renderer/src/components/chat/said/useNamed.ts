/*
 * Turns the one-line summary of an action's parameters into something readable. The first render
 * shows bare ids. An effect then looks up each id's record, and every name that arrives redraws
 * the line with the name in place of its id. A lookup that finds nothing or fails leaves the id
 * standing.
 */
import { useEffect, useState } from 'react'
import { DEFAULT_WS_ID } from '../../../../../contract/workspace.ts'
import { capitalised } from '../../../lib/wording.ts'
import { displayTitle } from '../../conversations/displayTitle.ts'

/**
 * Matches a whole parameter whose value is a lowercase UUID, bounded by the ends of the summary or
 * by ", ".
 */
const ABOUT = /(?<=^|, )(\w+)=([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})(?=, |$)/g

/** What a proposal is about, in names: the chief's actions take ids, of which nobody knows what they stand for. */
export function useNamed(summary: string): string {
  const [names, setNames] = useState<ReadonlyMap<string, string>>(new Map())
  useEffect(() => {
    for (const [, parameter = '', id = ''] of summary.matchAll(ABOUT)) {
      // Lookups run side by side and end in any order. Copying the latest map, instead of the one
      // from this render, keeps names that arrived in between.
      nameOf(parameter, id).then(
        name => name && setNames(last => new Map(last).set(id, name)),
        error => console.warn(`[Chat] ${parameter} ${id} is shown without its name:`, error),
      )
    }
  }, [summary])

  if (summary === '(no params)') return ''
  // Names go in first, since ABOUT needs the raw "parameter=id" form that the second replacement
  // breaks up.
  return summary
    .replace(ABOUT, (about, parameter, id) => (names.has(id) ? `${parameter}=“${names.get(id)}”` : about))
    .replace(/(^|, )([a-z]\w*)=/gi, (_, before: string, name: string) => `${before}${label(name)}: `)
}

/**
 * "dryRun" is split before its capital and lowered to "dry run" before it is capitalised.
 */
const label = (name: string) => capitalised(name.replace(/\B(?=[A-Z])/g, ' ').toLowerCase())

interface Named {
  readonly id: string
  readonly name: string
}

/** Where the records are that an action's parameter can mean. */
const LISTS: Readonly<Record<string, () => Promise<readonly Named[]>>> = {
  agent: () => window.tavik.agents.list(DEFAULT_WS_ID),
  project: () => window.tavik.projects.list(),
  client: () => window.tavik.clients.list(),
  provider: () => window.tavik.providers.list(),
  workflow: () => window.tavik.workflows.list(),
  workspace: async () => (await window.tavik.workspaces.list()).workspaces,
  connection: async () =>
    (await window.tavik.platforms.list(DEFAULT_WS_ID)).map(({ id, platformId }) => ({
      id,
      name: platformId,
    })),
  curriculum: async () =>
    (await window.tavik.education.list()).map(({ id, domain }) => ({ id, name: domain })),
  conversation: async () =>
    (await window.tavik.chief.listSessions()).map(session => ({
      id: session.id,
      name: displayTitle(session),
    })),
}

async function nameOf(parameter: string, id: string): Promise<string | undefined> {
  // Tasks are fetched singly by id and go by their text. Other parameters search a whole list, and
  // one without a list gives undefined.
  if (parameter === 'task') return (await window.tavik.tasks.get(id))?.text
  return (await LISTS[parameter]?.())?.find(record => record.id === id)?.name
}
