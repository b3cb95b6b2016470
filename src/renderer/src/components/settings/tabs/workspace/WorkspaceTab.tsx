/*
 * Puts the workspace settings together and holds what their parts share: the registry, the one
 * question, the last message or failure, and the workspace about to be destroyed. The parts report
 * back through `tell`, which shows their message and reads the registry again. To destroy files,
 * an entry first has its inventory fetched, which sets `doomed` and so opens the form. Creating
 * and adopting a workspace, at the end, report their failures through `fail`.
 */
import { useState } from 'react'
import type { OkResult } from '../../../../../../contract/index.ts'
import { ErrorLine, RegButton, RegField, useAction, useRequest } from '../../../../../shared/index.ts'
import { settingsPalette } from '../../../../palette.ts'
import { BootCascadeToggle } from '../../../boot/BootCascadeToggle.tsx'
import { isRecorded, meeting } from '../../../meeting/meeting.ts'
import { useKept } from '../../kept.tsx'
import { DestroyFiles, type Doomed } from './DestroyFiles.tsx'
import { Meetings } from './Meetings.tsx'
import { Stats } from './Stats.tsx'
import { useQuestion } from './useQuestion.tsx'
import styles from './Workspace.module.css'
import { WorkspaceEntry } from './WorkspaceEntry.tsx'

const IN_MEETING = 'A meeting is being recorded, and the wizard would interrupt that. Stop the meeting first.'

/** What this workspace has in it, and the others that the user can switch to. */
export function WorkspaceTab() {
  const registry = useRequest(() => window.tavik.workspaces.list())
  // Null as long as no form is open. The form is keyed by the workspace's id, so choosing another
  // workspace starts it afresh, and a name typed for the first one isn't carried over.
  const [doomed, setDoomed] = useState<Doomed | null>(null)
  const [message, setMessage] = useState('')
  const [failure, setFailure] = useState<string | null>(null)
  // Shared by the meetings, the entries and the wizard, so there is one question at a time. The
  // element has to be drawn once, which happens at the end.
  const [ask, question] = useQuestion()
  // Until the registry has arrived there is no `value`; the defaults then give an empty list and
  // no active root.
  const { activeRoot, workspaces = [] } = registry.value ?? {}

  /** Shows the result of an action, in place of the last one. */
  const tell = async (text: string) => {
    setMessage(text)
    setFailure(null)
    // Waited for, so that a caller who awaits `tell` goes on only when the list is up to date.
    await registry.again()
  }

  // The counterpart of `tell`: each clears what the other shows, so a message and a failure never
  // stand side by side. The registry isn't read again here.
  const fail = (error: string) => {
    setMessage('')
    setFailure(error)
  }

  return (
    <>
      <h3 className="caption">WORKSPACES</h3>
      <p className="value">Active: {activeRoot}</p>
      <Stats />
      <Meetings ask={ask} />
      <h4 className="caption section">ALL WORKSPACES</h4>
      <ul className="plain" aria-label="All workspaces">
        {workspaces.map(entry => (
          <WorkspaceEntry
            key={entry.id}
            entry={entry}
            isActive={entry.root === activeRoot}
            ask={ask}
            onDone={tell}
            onDestroy={async () => setDoomed(await window.tavik.workspaces.inventory(entry.id))}
          />
        ))}
      </ul>
      <BootCascadeToggle C={settingsPalette} />
      <div className={styles.row}>
        <span className="caption">FIRST-RUN SETUP WIZARD</span>
        <RegButton
          regId="settings.re-run"
          surface="settings"
          className="button small"
          onClick={() =>
            ask({
              title: 'Re-run the setup wizard?',
              text: 'Your data is untouched — this only replays the guided setup on next check.',
              action: 'Re-run',
              carryOut: async () => {
                // Checked when the user confirms and not when the question opens, because a
                // recording can begin in between. The error is returned, so the question shows it.
                if (isRecorded(meeting.get().phase)) return { ok: false, error: IN_MEETING }
                // Has to be finished before the reload, which ends all code running in this page.
                // If it throws, the page isn't reloaded.
                await window.tavik.onboarding.reset()
                window.location.reload()
              },
            })
          }
        >
          RE-RUN
        </RegButton>
      </div>
      <NewWorkspace onDone={tell} onFailed={fail} />
      <ErrorLine>{failure}</ErrorLine>
      <p className={`second ${styles.message}`} role="status">
        {message}
      </p>
      {doomed && (
        <DestroyFiles key={doomed.entry.id} {...doomed} onDone={tell} onClose={() => setDoomed(null)} />
      )}
      {question}
    </>
  )
}

interface NewWorkspaceProps {
  onDone(message: string): Promise<void>
  onFailed(error: string): void
}

function NewWorkspace({ onDone, onFailed }: NewWorkspaceProps) {
  const [name, setName] = useKept('workspace.new', '')

  // Answers undefined if the user picks no folder. That is neither success nor failure, so nothing
  // is reported and the name stays in the field.
  async function create(): Promise<OkResult | undefined> {
    const trimmed = name.trim()
    // Stops before the folder picker opens: a name of nothing but spaces is empty once trimmed.
    if (!trimmed) return { ok: false, error: 'Name the new workspace first.' }
    const parent = await window.tavik.workspaces.pickDirectory()
    if (!parent) return
    const answer = await window.tavik.workspaces.create(parent, trimmed)
    if (answer.ok) {
      // Emptied only after a success, so that after a failure the user can try again without
      // typing the name anew.
      setName('')
      await onDone(`Created "${trimmed}" — use SWITCH to open it (app relaunches).`)
    }
    return answer
  }
  // Needs no name, unlike `create`: the picked folder itself becomes the entry, not the parent of
  // a new one.
  async function adopt(): Promise<OkResult | undefined> {
    const root = await window.tavik.workspaces.pickDirectory()
    if (!root) return
    const answer = await window.tavik.workspaces.adopt(root)
    if (answer.ok) await onDone('Workspace adopted into the registry.')
    return answer
  }
  // One action for both buttons, so while either runs, both are disabled. `adopt` fits the type of
  // `create` because they have the same signature.
  const { run, underWay } = useAction((act: typeof create) => act())
  async function start(act: typeof create) {
    const answer = await run(act)
    // Compares with false because a cancelled picker gives undefined, which isn't to be reported.
    // A success has already been reported by the act itself, through `onDone`.
    if (answer?.ok === false) onFailed(answer.error)
    return answer
  }
  return (
    <div className={`${styles.box} ${styles.new}`}>
      <RegField
        regId="settings.new-workspace-name"
        surface="settings"
        label="Name of the new workspace"
        className="field"
        placeholder="new workspace name"
        value={name}
        onChange={event => setName(event.target.value)}
      />
      <div className={styles.buttons}>
        <RegButton
          regId="settings.create-pick-parent-dir"
          surface="settings"
          className="button"
          disabled={underWay}
          onClick={() => start(create)}
        >
          CREATE (PICK PARENT DIR)
        </RegButton>
        <RegButton
          regId="settings.open-existing"
          surface="settings"
          className="button"
          disabled={underWay}
          onClick={() => start(adopt)}
        >
          OPEN EXISTING…
        </RegButton>
      </div>
    </div>
  )
}
