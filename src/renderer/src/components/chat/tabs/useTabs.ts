import { useCallback, useState } from 'react'
import { useAction, useLatest, useRequest } from '../../../../shared/index.ts'
import { conversations, drafts } from '../talk/conversations.ts'
import { openAndFollow } from '../talk/elsewhere.ts'
import { closeConversation, forgetConversation } from '../talk/history.ts'

export interface Tab {
  readonly id: string
  readonly conversation: string
}

interface Tabs {
  readonly all: readonly Tab[]
  /** The conversation that is shown. */
  readonly active: string | null
}

/** The open conversations. There is always one: at the start the latest, after the last was closed a new one. */
export function useTabs() {
  const [tabs, setTabs] = useState<Tabs>({ all: [], active: null })
  const latest = useLatest(tabs)

  const open = useCallback((conversation: string) => {
    void openAndFollow(conversation)
    setTabs(last => opened(last, conversation))
  }, [])
  const begin = useAction(async () => open(await window.tavik.chief.newSession()))
  const start = useRequest(async () => {
    const { getMostRecentSession, newSession } = window.tavik.chief
    open((await getMostRecentSession()) ?? (await newSession()))
  })

  const leave = (conversation: string) => {
    const next = closed(latest.current, conversation)
    setTabs(next)
    return next.all.length === 0 ? begin.run() : undefined
  }

  return {
    ...tabs,
    error: start.error ?? begin.error,
    open,
    /** Not a second one beside an unused one. */
    begin: () => {
      const unused = tabs.all.find(({ conversation }) => isUnused(conversation))
      return unused ? open(unused.conversation) : begin.run()
    },
    close(conversation: string) {
      closeConversation(conversation)
      return leave(conversation)
    },
    forget(conversation: string) {
      forgetConversation(conversation)
      return tabs.all.some(tab => tab.conversation === conversation) ? leave(conversation) : undefined
    },
  }
}

function isUnused(id: string): boolean {
  const conversation = conversations.get(id)
  return (
    conversation?.entries.length === 0 && !conversation.isReading && !conversation.error && !drafts.get(id)
  )
}

/** Shows a conversation in its own tab, in that of an unused one, or in a new one. */
function opened({ all, active }: Tabs, conversation: string): Tabs {
  if (all.some(tab => tab.conversation === conversation)) return { all, active: conversation }
  const place = all.findIndex(tab => tab.conversation === active && isUnused(tab.conversation))
  const free = all.findIndex((_, index) => !all.some(({ id }) => id === `t${index}`))
  const id = all[place]?.id ?? `t${free < 0 ? all.length : free}`
  const tab = { id, conversation }
  return { all: place < 0 ? [...all, tab] : all.with(place, tab), active: conversation }
}

function closed({ all, active }: Tabs, conversation: string): Tabs {
  const place = all.findIndex(tab => tab.conversation === conversation)
  const left = all.filter(tab => tab.conversation !== conversation)
  const next = left[Math.min(place, left.length - 1)]
  return { all: left, active: active === conversation ? (next?.conversation ?? null) : active }
}
