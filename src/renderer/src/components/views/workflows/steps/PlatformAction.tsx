/*
 * Lets the user pick an account, then a product if the account is a suite, then an action, and
 * optionally a resource to write to. It keeps no choice of its own: each pick goes out through
 * onChange as a partial change and comes back in fields, from which the account, the service and
 * the list of actions are derived. Picking an account or a product clears the action, since
 * actions belong to one account and service.
 */
import { computeGrantedProducts, productsByService } from '../../../../../../contract/platforms.ts'
import { STRANGERS } from '../../../../../../contract/workOf.ts'
import { useRequest } from '../../../../../shared/index.ts'
import { useAccounts } from '../../../records/useAccounts.ts'
import { accountTitle } from '../form/accountTitle.ts'
import { Inp, Label, Sel } from '../form/fields.tsx'
import { resolveCapabilities } from '../trigger/capabilities.ts'
import type { ActionFields } from './ActionConfig.tsx'
import styles from './steps.module.css'

interface PlatformActionProps {
  fields: ActionFields
  onChange(changed: Partial<ActionFields>): void
}

/** Chooses what the step does in a connected service, and with which account. */
export function PlatformAction({ fields, onChange }: PlatformActionProps) {
  const { platformCredentialId, platformId, capabilityId, targetResourceId } = fields
  const { value: accounts = [], error } = useAccounts()
  const { value: catalogue = [] } = useRequest(() => window.tavik.platforms.catalog())
  // Undefined while the accounts load, or if the stored id is not among them; then no actions are
  // asked for.
  const account = accounts.find(({ id }) => id === platformCredentialId)
  // An entry with one app or none counts as a single service, so no product has to be picked for
  // it.
  const suiteOf = (id: string | undefined) =>
    catalogue.find(entry => entry.id === id && entry.isSuite && (entry.suiteApps?.length ?? 0) > 1)
  const suite = suiteOf(account?.platformId)
  // Granted scopes decide which products are offered; for an account without them, all apps of the
  // suite are.
  const products =
    account?.grantedScopes && suite
      ? computeGrantedProducts(account.grantedScopes, suite.scopeProductMap)
      : (suite?.suiteApps ?? [])
  // In a suite the step's own platformId says which product is meant, and is '' until one is
  // picked. Otherwise the account's platformId counts, whatever the step holds: an account of
  // 'crm' gives 'crm'.
  const serviceId = suite ? platformId : (account?.platformId ?? '')
  const {
    value: actions = [],
    error: actionsError,
    underWay,
  } = useRequest(
    async () => (account && serviceId ? resolveCapabilities(account.id, serviceId, false) : []),
    // An account that was tested or signed in to meanwhile can do more.
    [account, serviceId],
  )
  // Tells an empty list from an unverified server apart from one that is still loading or has
  // failed, so the hint to verify shows only once the request has ended without an error.
  const isUnasked =
    account?.hasServer && !account.mcpVerified && !underWay && !actionsError && actions.length === 0
  // Found only once the actions are loaded, so the destructive warning and the mark for strangers'
  // words depend on the loaded entry, not on the stored name alone.
  const chosen = actions.find(({ name }) => name === capabilityId)

  return (
    <>
      <Label>Platform Account</Label>
      <Sel
        regId="workflows.find"
        label="Platform account"
        ofAccounts
        value={platformCredentialId}
        onChange={id => {
          const chosen = accounts.find(each => each.id === id)
          // The entry “Select account…” has the value '', which matches no account, so picking it
          // changes nothing.
          if (!chosen) return
          // A suite starts without a product, which hides the actions until one is picked. The old
          // action is cleared because it came from another account's list; targetResourceId isn't
          // touched.
          const service = suiteOf(chosen.platformId) ? '' : chosen.platformId
          onChange({ platformCredentialId: id, platformId: service, capabilityId: '' })
        }}
      >
        <option value="">Select account…</option>
        {accounts.map(each => (
          <option key={each.id} value={each.id}>
            {`${each.platformIcon} ${accountTitle(each)}`}
          </option>
        ))}
      </Sel>
      {error && <p className={styles.warning}>{error}</p>}
      {suite && account && (
        <>
          <Label>Product</Label>
          <Sel
            regId="workflows.set-product-id"
            label="Product"
            value={platformId}
            onChange={service => onChange({ platformId: service, capabilityId: '' })}
          >
            <option value="">Select product…</option>
            {productsByService(account.platformId, products).map(([service, names]) => (
              <option key={service} value={service}>
                {names}
              </option>
            ))}
          </Sel>
        </>
      )}
      {serviceId && (
        <>
          <Label>Action (capability){underWay && ' …'}</Label>
          <Sel
            regId="workflows.on-change"
            label="Action"
            data-tvk-work-of={chosen?.source === 'mcp' ? STRANGERS : undefined}
            value={capabilityId}
            onChange={name => onChange({ platformId: serviceId, capabilityId: name })}
          >
            <option value="">Select action…</option>
            {actions.map(({ name, description, destructive }) => (
              <option key={name} value={name}>
                {`${destructive ? '⚠️ ' : ''}${name} — ${description}`}
              </option>
            ))}
          </Sel>
        </>
      )}
      {actionsError && (
        <p className={styles.warning} data-tvk-work-of={STRANGERS}>
          {actionsError}
        </p>
      )}
      {isUnasked && (
        <p className={styles.warning}>
          “{account.alias}” offers no action yet. Press “Verify MCP” on its card under Settings → Connections
          first.
        </p>
      )}
      {chosen?.destructive && (
        <p className={styles.warning}>
          Destructive action — you are asked before it is carried out, unless you have ticked “Don’t show this
          again” for it.
        </p>
      )}
      <Label>Target Resource ID (optional)</Label>
      <Inp
        regId="workflows.paste-an-existing-resource-id-to-w"
        label="Target resource ID"
        placeholder="Paste an existing resource ID to write here, or leave blank to create new"
        value={targetResourceId}
        onChange={id => onChange({ targetResourceId: id })}
      />
      <p className={`second ${styles.hint}`}>
        {targetResourceId
          ? 'All runs write to this resource. Clear the field to create a new one on the next run.'
          : 'Leave blank to auto-create on first run — the ID will be pinned here automatically afterward.'}
      </p>
    </>
  )
}
