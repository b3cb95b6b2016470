// biome-ignore-all lint/suspicious/noTemplateCurlyInString: a call fills the placeholders in
import type { CapabilityDescriptor } from '../types.ts'
import { fill, leaveToUser, param, press } from './parts.ts'

/**
 * Describes how conversations are listed, renamed and deleted, with the conversation list opened
 * first in each case. Renaming runs to the end and so counts as `changes`, while deleting hands
 * its last step to the user and counts as `shows`.
 */
const conversation = param('conversation', 'sessionRef', 'the conversation, by its title or id, or “this”')

/**
 * The new title is still required, but `mayBeEmpty` lets an empty string through, since that is
 * how the automatic title comes back. The confirm button for deleting has no placeholder: the
 * press before it settles which conversation is meant, so the two steps can't be swapped or
 * separated.
 */
export const CONVERSATION_ROWS: readonly CapabilityDescriptor[] = [
  {
    id: 'conversations.view',
    title: 'View conversations',
    description: 'Opens the conversation list and reads the earlier conversations in it.',
    gate: 'none',
    read: true,
    params: [],
    steps: [press('chief.conversations', 'log')],
  },
  {
    id: 'conversation.rename',
    title: 'Rename a conversation',
    description:
      'Opens the conversation list and gives a conversation a new title; “this” is the one that you are in. An empty title brings its automatic one back.',
    gate: 'none',
    params: [
      conversation,
      { ...param('title', 'string', 'the new title; empty for the automatic one'), mayBeEmpty: true },
    ],
    steps: [
      press('chief.conversations', 'log'),
      press('conversationLog.rename.${conversation}', 'editing'),
      fill('conversationLog.rename-input.${conversation}', 'title', 'typed'),
      press('conversationLog.rename-save.${conversation}', 'renamed'),
    ],
  },
  {
    id: 'conversation.delete',
    title: 'Delete a conversation',
    description:
      "Opens the conversation list and the question whether to delete the conversation, and stops there; the user confirms. Its messages go with it, and it can't be undone.",
    gate: 'destructive',
    params: [conversation],
    steps: [
      press('chief.conversations', 'log'),
      press('conversationLog.delete.${conversation}', 'confirm-open'),
      leaveToUser('conversationLog.delete-confirm', 'destructive (HARD, cascades to messages) — you confirm'),
    ],
  },
]
