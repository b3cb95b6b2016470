/*
 * Sets up a workflow to start on new entries in a connected service. The choices run from account
 * to tool to id field: the account yields the capabilities, and a tool of an MCP server is called
 * for a sample whose fields suggest the id field. They are local state until saved; then the
 * updated workflow goes to onUpdated, and comparing the workflow with the choices tells whether
 * they are stored. A separate button checks for events at once.
 */
import { useState } from 'react'
import type { ListedCredential, Workflow } from '../../../../../../contract/index.ts'
import { STRANGERS } from '../../../../../../contract/workOf.ts'
import { ErrorLine } from '../../../../../shared/ErrorLine.tsx'
import { useAction, useRequest } from '../../../../../shared/index.ts'
import { timeOf } from '../../../../lib/wording.ts'
import { useAccounts } from '../../../records/useAccounts.ts'
import { accountTitle } from '../form/accountTitle.ts'
import { Btn } from '../form/Btn.tsx'
import { Inp, Label, Sel } from '../form/fields.tsx'
import { isResolvedTriggerCandidate, resolveCapabilities } from './capabilities.ts'
import { takeSample } from './sample.ts'
import styles from './trigger.module.css'

interface ExternalEventProps {
  workflow: Workflow
  onUpdated(workflow: Workflow): void
}

export const NotSaved = () => <p className={styles.notice}>Not saved yet: it starts as before.</p>

/** Chooses which new entries of a connected service start the workflow. */
export function ExternalEvent({ workflow, onUpdated }: ExternalEventProps) {
  const stored = workflow.connectorConfig
  // The workflow gives these states only their first value; a later one doesn't reset what is
  // chosen here.
  const [credId, setCredId] = useState(workflow.connectorAccountId ?? '')
  const storedTool = stored?.capabilityName ?? stored?.mcpTool ?? ''
  const [toolName, setToolName] = useState(storedTool)
  // What was typed or picked, not yet what counts: idField is derived from it and the sample.
  const [typedIdField, setIdField] = useState(stored?.idField ?? '')

  const { value: all = [], error: accountsError, underWay: isLooking } = useAccounts()
  const connected = all.filter(each => each.hasCredentials)
  // The chosen account stays in the list, even if it doesn't work: the user may only have to sign in again.
  const canWatch = (each: ListedCredential) => each.isValid || each.id === workflow.connectorAccountId
  const accounts = connected.filter(canWatch)
  // Connected accounts that are neither valid nor the stored one are named in a notice instead of
  // being offered.
  const others = connected.filter(each => !canWatch(each)).map(({ alias }) => `“${alias}”`)
  const account = accounts.find(({ id }) => id === credId)
  const {
    value: capabilities = [],
    error: capabilitiesError,
    underWay: isResolving,
  } = useRequest(
    async () => (account ? resolveCapabilities(account.id, account.platformId, true) : []),
    [account],
  )
  const candidates = capabilities.filter(isResolvedTriggerCandidate)
  // Searched among all capabilities, not just the candidates, so a stored tool that isn't offered
  // as a trigger can still be found.
  const tool = capabilities.find(({ name }) => name === toolName)
  // Only a tool of an MCP server is sampled; for other sources this is null and takeSample isn't
  // called.
  const sampled = account && tool?.source === 'mcp' ? tool.name : null
  const { value: sample, underWay: isSampling } = useRequest(
    async () => (sampled ? takeSample(credId, sampled) : null),
    [credId, sampled],
  )
  // An entry can have other fields now than when one was chosen.
  const isOffered = !sample?.fields.length || sample.fields.includes(typedIdField)
  // A field that the sample lacks gives way to the guess: with 'uid' typed, the fields 'id' and
  // 'title' and the guess 'id', the result is 'id'. Without sample fields, what was typed stands;
  // if nothing was, it is the guess or ''.
  const idField = (isOffered && typedIdField) || (sample?.guess ?? '')
  // An empty typedIdField counts as unchanged. If the stored 'uid' is no longer among the sample's
  // fields, idField becomes the guess and differs from it, so the choices count as not saved.
  const isAsStored =
    workflow.triggerType === 'external_event' &&
    credId === workflow.connectorAccountId &&
    toolName === storedTool &&
    (!typedIdField || idField === stored?.idField)
  // Where there is nothing to see now, the list is where it was.
  const isUnseen = !sample?.fields.length && toolName === stored?.capabilityName
  // As toolName is a string, isUnseen can hold only if stored exists. Once a sample has fields,
  // the stored listField is not used, even if the sample names none.
  const listField = sample?.listField ?? (isUnseen ? stored.listField : undefined)
  // A hybrid tool goes without an id field: none is asked for, required or sent.
  const needsId = tool !== undefined && tool.source !== 'hybrid'
  const isComplete = account !== undefined && tool !== undefined && (!needsId || idField.trim() !== '')

  // A tool of an MCP server never counts as mail here. While no tool is found, a stored
  // configuration without triggerType does. With neither tool nor stored configuration,
  // whatIfClosed is empty and nothing is said.
  const isMail = tool ? tool.source !== 'mcp' && tool.productId === 'gmail' : !stored?.triggerType
  const whatIfClosed = (tool || stored) && (isMail ? MAILS_ARE_LOST : CAUGHT_UP)

  const saving = useAction(async () => {
    // Without the sample, nobody knows yet where the list is in an answer.
    if (isSampling) return { ok: false, error: 'The tool hasn’t answered yet. Try again in a moment.' }
    // The button is disabled in this case too, but the check also ensures that tool is defined for
    // the call that follows.
    if (!isComplete) {
      return {
        ok: false,
        error: 'Choose an account, what to watch there, and the field that identifies an item.',
      }
    }
    // Parts that don't apply are left out, not sent empty: spreading false, undefined or '' adds
    // no property.
    const answer = await window.tavik.workflows.setExternalTrigger(workflow.id, credId, {
      capabilityName: tool.name,
      capabilitySource: tool.source,
      ...(needsId && { idField }),
      ...(listField && { listField }),
      ...(tool.productId && { productId: tool.productId }),
    })
    if (!answer.ok || !answer.workflow) return { ok: false, error: answer.error ?? 'Failed to save.' }
    // Comes before the look at answer.error, because the trigger is stored even if it can't be
    // watched now.
    onUpdated(answer.workflow)
    return answer.error ? { ok: false, error: `Saved, but it can’t be watched now. ${answer.error}` } : SAVED
  })
  const [wasSaved, setSaved] = useState(false)
  // The note goes as soon as a choice differs from what is stored.
  const isSaved = wasSaved && isAsStored
  const save = async () => {
    setSaved(false)
    const answer = await saving.run()
    // Compares by identity: only a save without an error returns the very object SAVED, so a new
    // object with the same content wouldn't do.
    setSaved(answer === SAVED)
    return answer
  }

  const [polledAt, setPolledAt] = useState<string | null>(null)
  const polling = useAction(async () => {
    setPolledAt(null)
    try {
      // Gets nothing from this form, so choices that aren't saved play no part in the check.
      const { problems } = await window.tavik.workflows.pollNow()
      if (problems) return { ok: false, error: `Not all could be checked: ${problems.join('; ')}` }
    } catch (error) {
      // The cause goes to the console only; the user reads just that the check failed.
      console.warn('[Workflows] poll:', error)
      return { ok: false, error: 'Poll failed.' }
    }
    setPolledAt(timeOf(new Date().toISOString()))
    return { ok: true }
  })

  return (
    <>
      <Label>Platform</Label>
      {accounts.length > 0 && (
        <Sel
          regId="workflows.cred-id"
          label="Platform"
          ofAccounts
          value={credId}
          onChange={id => {
            // A tool and its id field belong to the account they were chosen for, so both are
            // cleared with it.
            setCredId(id)
            setToolName('')
            setIdField('')
          }}
        >
          <option value="">— Select platform —</option>
          {accounts.map(each => (
            <option key={each.id} value={each.id}>
              {accountTitle(each)}
            </option>
          ))}
        </Sel>
      )}
      {others.length > 0 && (
        <p className={styles.notice}>
          {others.join(', ')} can’t be watched yet. Press “Test” on{' '}
          {others.length === 1 ? 'its card' : 'their cards'} under Settings → Connections first.
        </p>
      )}
      {connected.length === 0 && !isLooking && (
        <p className={styles.notice}>
          {accountsError ?? 'No connected accounts. Add one in Settings → Connections.'}
        </p>
      )}
      {account && (
        <>
          <Label>Trigger Tool{isResolving && ' …'}</Label>
          {candidates.length > 0 && (
            <Sel
              regId="workflows.selected-cap-name"
              label="Trigger tool"
              data-tvk-work-of={tool?.source === 'mcp' ? STRANGERS : undefined}
              value={toolName}
              onChange={name => {
                // For a source other than 'rest' the id field is emptied, so that the guess from
                // the new tool's sample can fill it.
                setToolName(name)
                // Lists that the application reads itself always have an "id".
                setIdField(candidates.find(each => each.name === name)?.source === 'rest' ? 'id' : '')
              }}
            >
              <option value="">— Select trigger —</option>
              {candidates.map(({ name, description }) => (
                <option key={name} value={name}>{`${name} — ${description}`}</option>
              ))}
            </Sel>
          )}
          {candidates.length === 0 && !isResolving && (
            <p className={styles.notice} data-tvk-work-of={capabilitiesError ? STRANGERS : undefined}>
              {capabilitiesError ?? 'No trigger tools found for this platform.'}
            </p>
          )}
        </>
      )}
      {needsId && (
        <>
          <Label>ID Field (dedup key)</Label>
          {isSampling ? (
            <p className="second">Calling tool for sample…</p>
          ) : sample && sample.fields.length > 0 ? (
            <Sel regId="workflows.id-field" label="ID field" value={idField} onChange={setIdField}>
              <option value="">— Pick ID field —</option>
              {sample.fields.map(name => (
                <option key={name}>{name}</option>
              ))}
            </Sel>
          ) : (
            <Inp
              regId="workflows.e-g-id-message-id"
              label="ID field"
              placeholder="e.g. id, message_id"
              value={typedIdField}
              onChange={setIdField}
            />
          )}
        </>
      )}
      {sample && (
        <>
          <Label>Sample response (first 2 items):</Label>
          <pre className={styles.sample} data-tvk-work-of={STRANGERS}>
            {sample.text}
          </pre>
        </>
      )}
      <div className={styles.buttons}>
        <Btn regId="workflows.save" disabled={!isComplete || isSampling || saving.underWay} onClick={save}>
          Save
        </Btn>
        <Btn regId="workflows.poll-now" variant="ghost" disabled={polling.underWay} onClick={polling.run}>
          {polling.underWay ? 'Checking…' : 'Check now'}
        </Btn>
      </div>
      {!isAsStored && <NotSaved />}
      <ErrorLine className={styles.note} data-tvk-work-of={STRANGERS}>
        {saving.error ?? polling.error}
      </ErrorLine>
      {(isSaved || polledAt) && (
        <p className={`second ${styles.note}`} role="status">
          {isSaved && 'Saved — poller will check every 2 minutes. '}
          {polledAt &&
            `Poll completed · ${polledAt} — any matched events start their workflows (see the run history).`}
        </p>
      )}
      <p className={styles.notice}>
        ⚠ Only fires while the app is open — polls every 2 minutes. The first automatic check after saving
        this trigger or restarting the app can take up to the full 2 minutes. {whatIfClosed}
      </p>
    </>
  )
}

const SAVED = { ok: true } as const

const MAILS_ARE_LOST = 'Mails that come while it is closed for more than ten minutes start nothing.'
const CAUGHT_UP = 'What comes while it is closed starts the workflow once it is open again.'
