import type { ChiefEvent, ChiefMessage } from '../../../contract/index.ts'
import { getDescriptor, isProposalOpen } from '../capabilities/index.ts'

/** What people call an action. */
export const titleOfAction = (id: string): string => getDescriptor(id)?.title ?? id

const STARTED = new Date().toISOString()

/**
 * A stored message with everything that isn't stored: the titles of its actions, and whether its question can still be
 * answered.
 */
export const messageAsShown = ({ actions, event, ...message }: ChiefMessage): ChiefMessage => ({
  ...message,
  ...(actions && { actions: actions.map(action => ({ ...action, title: titleOfAction(action.id) })) }),
  ...(event && { event: eventNow(event, message.createdAt) }),
})

function eventNow(event: ChiefEvent, createdAt: string): ChiefEvent {
  // An old task isn't offered any more, since the other application may show something else by now.
  if (event.type === 'task' && !event.taskId && createdAt < STARTED) return { ...event, proposal: undefined }
  if (event.type === 'approved') return { ...event, title: titleOfAction(event.id) }
  if (event.type !== 'proposal') return event
  const { token, ...proposal } = event.proposal
  return token && isProposalOpen(token) ? event : { ...event, proposal }
}
