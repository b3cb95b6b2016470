/*
 * Compares the products of a suite with those its granted scopes cover, and names what is missing.
 * The state of a sign-in isn't held here but read from connections, which also starts a new one,
 * so the button and the notice below it follow the same source.
 */
import type { ListedCredential, PlatformCatalogEntry } from '../../../../../../contract/index.ts'
import { computeGrantedProducts } from '../../../../../../contract/platforms.ts'
import { WorkButton } from '../../../controls/WorkButton.tsx'
import styles from './Connections.module.css'
import { Chips } from './FormFrame.tsx'
import { SignInUnderWay } from './McpServer.tsx'
import type { Connections } from './useConnections.ts'

interface SuiteAccountProps {
  connection: ListedCredential
  entry: PlatformCatalogEntry
  connections: Connections
}

/**
 * Shows which products of a suite can be used. The user can always sign in again: a product can also be allowed in
 * part, such as for reading alone.
 */
export function SuiteAccount({
  connection: { id, alias, grantedScopes },
  entry: { suiteApps = [], scopeProductMap },
  connections,
}: SuiteAccountProps) {
  const isSigningIn = connections.noteOf(id).underWay === 'signing in'
  // With suiteApps of Mail and Calendar and only Mail granted, missing holds Calendar.
  const granted = computeGrantedProducts(grantedScopes, scopeProductMap)
  const missing = suiteApps.filter(product => !granted.includes(product))
  // Empty scopes mean that the permissions are unknown, not that nothing is allowed. The chip then
  // asks the user to reconnect, and the line about missing products stays out, as it would name
  // each of them.
  return (
    <div className={styles.suite}>
      <Chips names={grantedScopes ? granted : ['permissions unknown — reconnect to confirm']} />
      {grantedScopes && missing.length > 0 && (
        <p className="second">Not allowed: {missing.join(', ')}. To allow more, sign in again.</p>
      )}
      <WorkButton
        regId={`settings.sign-in-again.${id}`}
        surface="settings"
        label={`Sign in again to ${alias}`}
        className="button small"
        underWay={isSigningIn}
        onClick={() => connections.signInAgain(id)}
      >
        Sign in again
      </WorkButton>
      {isSigningIn && <SignInUnderWay id={id} />}
    </div>
  )
}
