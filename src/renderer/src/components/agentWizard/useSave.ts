/*
 * Turns the wizard's record into an agent's fields and stores them, as an update if an agent was
 * given and as a new agent otherwise. An incomplete record is refused before anything is sent.
 * Storing first waits for the permissions from the applications, which can depend on a search that
 * is still running. A refusal goes to onError and is also returned.
 */
import { useRef, useState } from 'react'
import type { Agent } from '../../../../contract/index.ts'
import { messageOf } from '../../../shared/index.ts'
import { type AgentWizardState, missingUpTo, wizardToAgent } from './record.ts'
import type { Applications } from './useApplications.ts'

export const hireFailureMessage =
  'Something went wrong while creating the agent, so it was not created. Try again; if it keeps happening, check the log.'
const editFailureMessage =
  'Something went wrong while saving, so the agent was not changed. Try again; if it keeps happening, check the log.'
const agentGoneMessage =
  'This agent no longer exists, so there is nothing to change. To have it again, cancel and hire a new one.'

interface SaveOptions {
  initial: Agent | undefined
  workspaceId: string
  record: AgentWizardState
  applications: Applications
  onDone(agent: Agent): void
  /** Called with an error as a sentence; empty if there is none any more. */
  onError(sentence: string): void
}

/** Stores the record, one save at a time. An error is also the button's answer, so that the chief learns of it. */
export function useSave({ initial, workspaceId, record, applications, onDone, onError }: SaveOptions) {
  const [saving, setSaving] = useState(false)
  // A ref changes at once. A second press before the next render would still see saving as false.
  const underWay = useRef(false)

  async function store(): Promise<Agent | null> {
    const fields = wizardToAgent({ ...record, appPermissions: await applications.permissions() })
    // Null from an update is answered with agentGoneMessage.
    if (initial) return window.tavik.agents.update(initial.id, fields)
    return (await window.tavik.agents.create({ ...fields, workspaceId })).agent
  }

  function refuse(error: string) {
    onError(error)
    return { ok: false, error }
  }

  async function save() {
    if (underWay.current) return
    const missing = missingUpTo(6, record)
    if (missing) return refuse(missing)
    underWay.current = true
    setSaving(true)
    // An incomplete record replaces the old error with a new one; here the old one is cleared,
    // since a save begins.
    onError('')
    try {
      const agent = await store()
      if (!agent) return refuse(agentGoneMessage)
      onDone(agent)
    } catch (error) {
      console.error('[UI] Agent save failed:', messageOf(error))
      return refuse(initial ? editFailureMessage : hireFailureMessage)
    } finally {
      // Also runs after a refusal or an error, so the user can try again.
      underWay.current = false
      setSaving(false)
    }
  }

  return { save, saving }
}
