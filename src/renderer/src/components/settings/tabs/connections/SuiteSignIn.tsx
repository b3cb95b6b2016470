/*
 * Takes the ID and secret of an OAuth client and starts a sign-in that the user finishes in the
 * browser. The request stays open for as long as that takes, and its state changes the labels, the
 * hint and what the back button does. Once it succeeds, the new credential goes to onAdded.
 */
import { useState } from 'react'
import { isFailure, useAction } from '../../../../../shared/index.ts'
import { Captioned } from '../../../controls/Captioned.tsx'
import { KeyProtection } from '../../../controls/KeyProtection.tsx'
import { TextField } from './CredentialInputs.tsx'
import { FormFrame, type NewConnectionProps } from './FormFrame.tsx'

/** The form for signing in to a suite, with an OAuth client that the user has registered. */
export function SuiteSignIn({ entry, onAdded, onBack }: NewConnectionProps) {
  // The label is used on the button and again in the hint that quotes it, so both have to come
  // from this one value.
  const { oauthHelpText, oauthButtonLabel = '🔑 Connect', credentialPlaceholders } = entry
  const [clientId, setClientId] = useState('')
  const [clientSecret, setClientSecret] = useState('')
  const save = useAction(async () => {
    // Checked before the request, so that no browser opens for a blank field. The thrown error
    // ends the action just as a failed request does. Spaces alone count as blank.
    if (!clientId.trim() || !clientSecret.trim()) {
      throw new Error('Both Client ID and Client Secret are required.')
    }
    // Trimmed, because spaces are easily copied along with such values.
    const answer = await window.tavik.platforms.connectOAuth(entry.id, clientId.trim(), clientSecret.trim())
    // A cancelled or refused sign-in must not reach onAdded, which needs a credential.
    if (!isFailure(answer)) onAdded(answer.credential)
    return answer
  })
  // While the sign-in is under way the back button only asks for it to be cancelled. It doesn't
  // call onBack, so the form stays and returns to its normal state once the open request has
  // ended.
  return (
    <FormFrame
      entry={entry}
      title={entry.name}
      save={save}
      saveLabel={save.underWay ? 'Opening browser…' : oauthButtonLabel}
      // While the user is in the browser, this button cancels the sign-in. An error there can't be noticed here.
      back={
        save.underWay
          ? { label: 'Cancel sign-in', onClick: () => window.tavik.platforms.cancelSignIn() }
          : { label: '← Back', onClick: onBack }
      }
    >
      <div>
        <p className="title">How to get your Client ID and Secret:</p>
        <p className="second">
          {oauthHelpText ?? "Obtain OAuth credentials from the platform's developer console."}
        </p>
        <p className="second">
          These are stored <KeyProtection />.
        </p>
      </div>
      <Captioned caption="Client ID">
        <TextField
          regId="settings.toggle-cred-fields"
          label="Client ID"
          placeholder={credentialPlaceholders?.clientId ?? 'Client ID'}
          value={clientId}
          onChange={event => setClientId(event.target.value)}
        />
      </Captioned>
      <Captioned caption="Client Secret">
        <TextField
          regId="settings.toggle-cred-fields-2"
          label="Client Secret"
          placeholder={credentialPlaceholders?.clientSecret ?? 'Client Secret'}
          type="password"
          value={clientSecret}
          onChange={event => setClientSecret(event.target.value)}
        />
      </Captioned>
      {save.underWay ? (
        <p className="second" role="status">
          Finish the sign-in in your browser. If it shows an error, cancel here, check the Client ID and try
          again.
        </p>
      ) : (
        <p className="second">
          🔒 Clicking “{oauthButtonLabel}” opens your browser for authorization. Tokens are stored{' '}
          <KeyProtection />.
        </p>
      )}
    </FormFrame>
  )
}
