/*
 * Lets the user choose a vault, sync it, disconnect it and acknowledge what went wrong in it.
 * Every action runs through `follow`, which reads the status and the notices again afterwards, so
 * the page shows what the main process has now and not what the button expected. A pass also runs
 * once when the section appears. Its counts of errors are held only here, in `synced`, and are
 * gone when the section is.
 */
import { useEffect, useState } from 'react'
import type { VaultStatus, VaultSyncResult } from '../../../../../../contract/index.ts'
import { ErrorLine, useAction, useRequest } from '../../../../../shared/index.ts'
import { counted } from '../../../../lib/wording.ts'
import { WorkButton } from '../../../controls/WorkButton.tsx'
import styles from '../parts.module.css'
import { Row, Section } from '../parts.tsx'

/** Connects the agents' files with the user's own notes. */
export function ObsidianVaultSection() {
  const { vault, governance } = window.tavik
  // The buttons other than the choice of a vault, and the details, depend on the `path` in this
  // answer. While it is missing, the section looks as if no vault were chosen.
  const status = useRequest(vault.getStatus)
  const notices = useRequest(vault.listConflicts)
  /** The result of the last pass. */
  const [synced, setSynced] = useState<VaultSyncResult | null>(null)
  // Reads both again even if the work has failed, since it may have been done in part. The error
  // still reaches the action that called this.
  const follow = async (work: () => Promise<unknown>) => {
    try {
      await work()
    } finally {
      await Promise.all([status.again(), notices.again()])
    }
  }
  // A pass that didn't run has no result worth showing, so the one before it stays.
  const sync = async () => {
    const result = await vault.sync()
    if (result.ran) setSynced(result)
  }
  // One action for all the buttons: while one works, the others are under way too, and they share
  // one error.
  const { run, underWay, error } = useAction(follow)
  // Separate from `run`, so that the pass at the start doesn't hold up the buttons. Its error is
  // shown only if no button has failed.
  const opening = useAction(() => follow(sync))
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, and no button waits for it
  useEffect(() => void opening.run(), [])

  // Before the status is there, `User.md` counts as excluded, which is the careful reading.
  const { path, includeUserMd = false } = status.value ?? {}
  const button = { surface: 'settings', underWay } as const
  return (
    <Section caption="OBSIDIAN VAULT" rows={notices.value?.length}>
      <p className="second">
        Mirrors each agent’s files into a <code>DuvevOV</code> folder inside your vault, and brings your edits
        back. DuvevOV never writes anywhere else in the vault.
      </p>
      <div className={styles.line}>
        <WorkButton
          {...button}
          regId="settings.vault-pick"
          className="button"
          onClick={() => run(async () => (await vault.pick()) && sync())}
        >
          {path ? 'CHANGE VAULT' : 'CHOOSE VAULT'}
        </WorkButton>
        {path && (
          <>
            <WorkButton
              {...button}
              regId="settings.vault-sync-now"
              className="button"
              onClick={() => run(sync)}
            >
              SYNC NOW
            </WorkButton>
            <WorkButton
              {...button}
              regId="settings.vault-clear"
              className="button destructive bare"
              onClick={() =>
                run(async () => {
                  // The last result belonged to the vault that is let go. Without the reset, its
                  // errors would appear below the next vault. The line after this isn't reached if
                  // `clear` fails, so the result then stays with its vault.
                  await vault.clear()
                  setSynced(null)
                })
              }
            >
              DISCONNECT
            </WorkButton>
          </>
        )}
      </div>
      <ErrorLine>{error ?? opening.error ?? status.error ?? notices.error}</ErrorLine>
      {status.value && path && <State status={status.value} synced={synced} />}
      {path && (
        <div className={styles.line}>
          <WorkButton
            {...button}
            regId="settings.toggle-vault-user-md"
            className={`button ${includeUserMd ? styles.warning : ''}`}
            onClick={() => run(() => vault.setIncludeUserMd(!includeUserMd))}
          >
            {includeUserMd ? 'INCLUDED' : 'EXCLUDED'}
          </WorkButton>
          <p className="second">
            Sync <code>User.md</code>, your personal profile. Anything in your vault can be read by any
            Obsidian plugin you install, so this is off by default.
          </p>
        </div>
      )}
      {notices.value && notices.value.length > 0 && (
        <>
          <h4 className="caption">NEEDS YOUR ATTENTION</h4>
          <ul className="plain">
            {notices.value.map(({ id, title }) => (
              <Row
                key={id}
                title={title}
                actions={
                  <WorkButton
                    {...button}
                    regId="settings.vault-conflict-acknowledge"
                    className="button small"
                    onClick={() => run(() => governance.acknowledgeFinding(id))}
                  >
                    ACKNOWLEDGE
                  </WorkButton>
                }
              />
            ))}
          </ul>
          {notices.value.some(({ kind }) => kind === 'vault_conflict') && (
            <p className="second">
              Both versions were kept. The one not applied is saved beside it in the vault.
            </p>
          )}
        </>
      )}
    </Section>
  )
}

/**
 * Tells how the chosen vault is doing. The missing folder comes first: the remark about
 * `.obsidian` is left out then, since it could only mislead.
 */
function State({ status, synced }: { status: VaultStatus; synced: VaultSyncResult | null }) {
  const { path, exists, looksLikeVault, lastSyncAt } = status
  // Without a pass in this session of the section there is no result, and it counts as zero
  // errors. `problem` is drawn only together with a count above zero.
  const { errors = 0, problem } = synced ?? {}
  return (
    <div className={styles.state}>
      <p className="value">{path}</p>
      {!exists && <ErrorLine>Not found — sync is paused. Nothing has been deleted.</ErrorLine>}
      {exists && !looksLikeVault && (
        <p className={`second ${styles.warning}`}>No .obsidian folder here — this may not be a vault yet.</p>
      )}
      {/* The Swedish form of a date has only digits. */}
      {lastSyncAt && <p className="value">Last sync {new Date(lastSyncAt).toLocaleString('sv')}</p>}
      {errors > 0 && (
        <p className={`second ${styles.warning}`}>
          {counted(errors, 'file')} could not sync last pass — locked, permission-denied, or an unreadable
          path. Nothing was overwritten; it will retry automatically.
        </p>
      )}
      {errors > 0 && problem && <p className="second">{problem}</p>}
    </div>
  )
}
