import { useCallback, useState } from 'react'
import { useLatest, useRequest } from '../../../../shared/index.ts'
import { resumeBegun } from '../../../lib/useBegun.ts'
import { hush } from '../../voice/aloud.ts'
import {
  begunChat,
  conversations,
  drafts,
  newConversation,
  shownConversation,
} from '../talk/conversations.ts'
import { openAndFollow } from '../talk/follow.ts'
import { closeConversation, forgetConversation, isEmpty, takeBegun } from '../talk/history.ts'

export interface Tab {
  readonly id: string
  readonly conversation: string
}

interface Tabs {
  readonly all: readonly Tab[]
  /** The conversation that is shown. */
  readonly active: string | null
  /** How often one was opened, be it the same again. */
  readonly openings: number
}

/**
 * The open conversations. There is always one: at the start the latest, beside all that hold something unsent; after
 * the last was closed a new one.
 */
export function useTabs() {
  const [tabs, setTabs] = useState<Tabs>({ all: [], active: null, openings: 0 })
  const latest = useLatest(tabs)

  const open = useCallback((conversation: string) => {
    void openAndFollow(conversation)
    setTabs(last => opened(last, conversation))
  }, [])
  /** Has a tab for a conversation that may be closed, and shows the same one as before. */
  const bringBack = useCallback(
    (conversation: string) => {
      if (latest.current.all.some(tab => tab.conversation === conversation)) return
      void openAndFollow(conversation)
      setTabs(last => ({ ...last, all: withTab(last.all, conversation) }))
    },
    [latest],
  )
  /** Opens a new conversation at once, without asking for an id: the user goes on typing. */
  const begin = (id: string = takeBegun() ?? crypto.randomUUID()) => {
    conversations.set(id, newConversation)
    open(id)
  }
  const start = useRequest(async () => {
    await resumeBegun(begunChat)
    const shown = shownConversation.get()
    const begun = drafts.ids().filter(id => drafts.get(id))
    const recent = await window.tavik.chief.getMostRecentSession()
    // On a slow computer, the user may have begun one meanwhile.
    const own = latest.current.active
    if (recent) open(recent)
    for (const id of begun) open(id)
    // If the user was writing in a conversation when the application was closed, that one is shown.
    const first = own ?? begun.find(id => id === shown) ?? recent ?? begun[0]
    if (first) open(first)
    else begin()
  })

  const leave = (conversation: string) => {
    hush(conversation)
    const next = closed(latest.current, conversation)
    setTabs(next)
    if (next.all.length === 0) begin()
  }

  return {
    ...tabs,
    error: start.error,
    open,
    bringBack,
    /**
     * Opens a new conversation. If there is an unused one already, that is shown, unless a text from a closed one waits
     * to be continued.
     */
    begin: () => {
      const unused = tabs.all.find(({ conversation }) => isUnused(conversation))
      const left = takeBegun()
      if (unused && !left) open(unused.conversation)
      else begin(left)
    },
    close(conversation: string) {
      closeConversation(conversation)
      leave(conversation)
    },
    forget(conversation: string) {
      forgetConversation(conversation)
      if (tabs.all.some(tab => tab.conversation === conversation)) leave(conversation)
    },
  }
}

function isUnused(id: string): boolean {
  const conversation = conversations.get(id)
  return conversation !== undefined && isEmpty(conversation) && !drafts.get(id)
}

/** Shows a conversation in its own tab, in that of an unused one, or in a new one. */
function opened({ all, active, openings }: Tabs, conversation: string): Tabs {
  const place = all.findIndex(tab => tab.conversation === active && isUnused(tab.conversation))
  return { all: withTab(all, conversation, place), active: conversation, openings: openings + 1 }
}

function withTab(all: Tabs['all'], conversation: string, place = -1): Tabs['all'] {
  if (all.some(tab => tab.conversation === conversation)) return all
  const free = all.findIndex((_, index) => !all.some(({ id }) => id === `t${index}`))
  const id = all[place]?.id ?? `t${free < 0 ? all.length : free}`
  const tab = { id, conversation }
  return place < 0 ? [...all, tab] : all.with(place, tab)
}

function closed({ all, active, openings }: Tabs, conversation: string): Tabs {
  const place = all.findIndex(tab => tab.conversation === conversation)
  const left = all.filter(tab => tab.conversation !== conversation)
  const next = left[Math.min(place, left.length - 1)]
  return { all: left, active: active === conversation ? (next?.conversation ?? null) : active, openings }
}
