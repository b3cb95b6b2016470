/*
 * Asks the user for a connection's keys and sends them to be stored. The connection prop opens and
 * closes the dialog, and Credentials is mounted only while there is one. What is typed gathers in
 * its entered state through CredentialInputs; save sends it with the connection's authType and
 * calls onSaved if the answer is no failure. isKnown chooses between the fields, a loading line
 * and a sentence that the platform isn't available, and the save button is drawn only with the
 * fields.
 */
import { useState } from 'react'
import type { PlatformCredential } from '../../../../../../contract/index.ts'
import { STRANGERS } from '../../../../../../contract/workOf.ts'
import { ErrorLine, isFailure, RegButton, useAction } from '../../../../../shared/index.ts'
import { KeyProtection } from '../../../controls/KeyProtection.tsx'
import { WorkButton } from '../../../controls/WorkButton.tsx'
import { Modal } from '../../../layers/Modal.tsx'
import { CredentialInputs, type Entered } from './CredentialInputs.tsx'
import { FIELD_DEFS, fieldInWords, fieldsOf } from './credentialFields.ts'
import styles from './Dialogs.module.css'

interface ConfigureCredentialsModalProps {
  /** The connection for which the dialog is open. */
  connection: PlatformCredential | null
  /** Whether its platform is still in the catalogue; undefined as long as that isn't known. */
  isKnown: boolean | undefined
  /**
   * Called after an answer that is no failure. Its result isn't awaited, so work it starts doesn't
   * hold up the save action.
   */
  onSaved(): unknown
  onClose(): void
}

/** The dialog for the credentials of a connection that has none, or whose credentials don't work. */
export function ConfigureCredentialsModal({ connection, ...props }: ConfigureCredentialsModalProps) {
  // The dialog is open exactly as long as there is a connection, so the parent closes it by
  // passing null. A press beside it does the same as closing it.
  return (
    <Modal
      open={connection !== null}
      label="Configure credentials"
      layer="dialog"
      width={480}
      opener="settings.configure"
      onPressBeside={props.onClose}
      onClose={props.onClose}
    >
      {connection && <Credentials key={connection.id} connection={connection} {...props} />}
    </Modal>
  )
}

/**
 * The key set by the parent gives each connection its own instance. Without it, keys typed for one
 * connection could still stand in the fields when the dialog turns to another.
 */
function Credentials({
  connection: { id, platformName, platformIcon, alias, authType, hasCredentials },
  isKnown,
  onSaved,
  onClose,
}: ConfigureCredentialsModalProps & { connection: PlatformCredential }) {
  // Starts empty even if credentials are stored, so stored values don't show up here. A field the
  // user hasn't touched has no entry and isn't part of the request.
  const [entered, setEntered] = useState<Entered>({})
  // The answer is returned in both cases, as useAction holds the error that the form draws below
  // the fields. After a failure onSaved isn't called, so the dialog stays open with what was
  // typed.
  const save = useAction(async () => {
    const answer = await window.tavik.platforms.setCredentials(id, { authType, ...entered })
    if (!isFailure(answer)) onSaved()
    return answer
  })
  return (
    <form className={styles.dialog} onSubmit={event => event.preventDefault()}>
      <header className={styles.head}>
        <h2 className={`cut ${styles.title}`}>{platformIcon} Configure credentials</h2>
        <p className="second">
          {alias} · {fieldInWords(authType)}
        </p>
      </header>
      <div className={styles.body}>
        {isKnown ? (
          <>
            <CredentialInputs
              regId="settings.toggle-fields"
              fields={fieldsOf(FIELD_DEFS, authType)}
              entered={entered}
              onChange={setEntered}
            />
            {hasCredentials && <p className="second">What you leave blank stays as it is.</p>}
            <p className="second">
              🔒 Stored <KeyProtection />. Never leaves your machine.
            </p>
          </>
        ) : (
          <p className="second">
            {isKnown === undefined
              ? 'Loading platform details…'
              : `${platformName} is not available in this build, so its credentials cannot be entered here. The stored connection has not been changed.`}
          </p>
        )}
      </div>
      <ErrorLine className={styles.failure} data-tvk-work-of={STRANGERS}>
        {save.error}
      </ErrorLine>
      <footer className={styles.foot}>
        <RegButton regId="settings.cancel-2" surface="settings" className="button" onClick={onClose}>
          {isKnown ? 'Cancel' : 'Close'}
        </RegButton>
        {isKnown && (
          <WorkButton
            regId="settings.save-2"
            surface="settings"
            type="submit"
            className="button primary"
            underWay={save.underWay}
            onClick={save.run}
          >
            {save.underWay ? 'Saving…' : 'Save credentials'}
          </WorkButton>
        )}
      </footer>
    </form>
  )
}
