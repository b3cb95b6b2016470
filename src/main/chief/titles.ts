/*
 * Gives actions their readable titles, with the id standing in where no descriptor is found.
 * Messages are copied, not changed.
 */
import type { ChiefMessage } from '../../contract/index.ts'
import { getDescriptor } from '../capabilities/index.ts'

/** What people call an action. */
export const titleOf = (id: string): string => getDescriptor(id)?.title ?? id

export const withTitles = (message: ChiefMessage): ChiefMessage =>
  message.actions
    ? { ...message, actions: message.actions.map(action => ({ ...action, title: titleOf(action.id) })) }
    : message
