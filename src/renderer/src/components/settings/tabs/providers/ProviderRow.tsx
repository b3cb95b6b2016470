/*
 * Shows one provider as a list row that can be dragged, moved with the arrow keys, tested, edited
 * and removed. Its place, test state and drag state come from the parent, while the row itself
 * keeps whether the form is open, whether a key is stored, and the removal. From the key, the last
 * test and the recorded refusal it derives one problem text and whether the user has to enter
 * something, which decide the edit button's wording and the form's focus. Once an edit is stored,
 * the row reads key and records again and starts a test.
 */
import { type DragEvent, type KeyboardEvent, useState } from 'react'
import type { Agent, ListedProvider, ProviderRefusal } from '../../../../../../contract/index.ts'
import { STRANGERS } from '../../../../../../contract/workOf.ts'
import { ErrorLine, Icon, RegButton, useRequest } from '../../../../../shared/index.ts'
import { WorkButton } from '../../../controls/WorkButton.tsx'
import { asksAddress } from '../../../providers/vendors.ts'
import { useRecords } from '../../../records/useRecords.ts'
import { useRemoval } from '../useRemoval.tsx'
import { EditProvider } from './EditProvider.tsx'
import styles from './Providers.module.css'
import type { ProviderTestState } from './useTests.ts'

const TEST_TEXTS = { idle: 'TEST', testing: 'TESTING', ok: 'ONLINE', fail: 'FAULT' }

/** What a provider's last refusal means for the user. */
const REFUSALS: Readonly<Record<ProviderRefusal['fault'], string>> = {
  key: 'It has refused its key. Enter it again, or a new one.',
  credit: 'Your credit there is used up. Add some in your account with the vendor.',
}

/** Says who couldn't work any more without this provider; empty if there is nobody. */
function whoIsStranded(id: string, providers: readonly ListedProvider[], agents: readonly Agent[]): string {
  const others = providers.filter(each => each.id !== id)
  if (others.length === 0) return 'Without another provider, neither Kaelo nor your agents can do anything.'
  const names = agents
    .filter(({ aiPermissions: { allowedProviderIds: allowed } }) => {
      // Counts an agent only if it may use this provider and none of the others. If a is removed
      // while b and c stay, an agent with [a, b] can go on, one with [a] is named, and one with
      // [c] isn't affected.
      return allowed.includes(id) && !others.some(other => allowed.includes(other.id))
    })
    .map(({ name }) => name)
  return names.length > 0
    ? `Who may use no other one can do nothing until you have chosen another there: ${names.join(', ')}.`
    : ''
}

interface ProviderRowProps {
  provider: ListedProvider
  /** Its place in the order, beginning with 1. */
  position: number
  count: number
  test: ProviderTestState
  onTest(): Promise<unknown>
  /**
   * -1 moves the row one place up, 1 one place down.
   */
  onMove(by: -1 | 1): unknown
  dragged: boolean
  /** Set if another row is dragged over this one, and would take its place. */
  target: boolean
  /**
   * This and the next three aren't named in the component's parameters. They are gathered in drag
   * and spread onto the list item, so a further prop that isn't named there would end up on the
   * element, too.
   */
  onDragStart(): void
  onDragEnd(): void
  onDragOver(event: DragEvent): void
  onDrop(event: DragEvent): void
}

export function ProviderRow({
  provider,
  position,
  count,
  test,
  onTest,
  onMove,
  dragged,
  target,
  ...drag
}: ProviderRowProps) {
  const { id, name, type, vendor, baseUrl, defaultModel, refusal } = provider
  const { agents, providers } = useRecords()
  const hasKey = useRequest(() => window.tavik.providers.hasKey(id), [id])
  const [editing, setEditing] = useState(false)
  const removal = useRemoval({
    kind: 'provider',
    id,
    name,
    regId: `settings.remove-4.${id}`,
    action: 'Remove',
    fate: [
      hasKey.value
        ? 'Its key is deleted. To add it again, you need the key.'
        : 'You can add it again at any time.',
      whoIsStranded(id, providers.value ?? [], agents.value ?? []),
    ].join(' '),
    // The list is drawn from these records, so the row goes away only after they are read again.
    // If the removal fails, that reading is skipped and the row stays.
    async remove() {
      await window.tavik.providers.remove(id)
      await providers.again()
    },
  })

  const cloud = type === 'cloud'
  // Compares with false on purpose: until the request has answered there is no value, and a plain
  // negation would report a missing key in the meantime.
  const lacksKey = cloud && hasKey.value === false
  // The first cause that applies is shown. A missing key hides the error of a test, and that error
  // hides the refusal in the records, so there is one text at most.
  const problem = lacksKey
    ? 'API KEY MISSING — re-enter your key to use this provider'
    : (test.error ?? (refusal ? REFUSALS[refusal.fault] : null))
  // Also true while a key is stored, if the last test or the recorded refusal blames it. The
  // button then reads 'Enter key', and the form puts the focus on the key field.
  const wantsKey = lacksKey || test.reason === 'key' || refusal?.fault === 'key'
  // Whether the user can mend this by entering something else. If a vendor is down that doesn't help, but an address of
  // the user's own may be wrong.
  const wantsEntry = wantsKey || test.reason === 'model' || (problem !== null && asksAddress(vendor))
  // Entries that are false or empty are filtered out when these are joined. A cloud provider whose
  // vendor asks for no address shows just vendor and model, with its address, if any, only in the
  // tooltip.
  const details = [vendor, defaultModel, (asksAddress(vendor) || !cloud) && baseUrl]

  const moveByKey = (event: KeyboardEvent) => {
    // Other keys give undefined and keep their usual effect. On row 2, whose index is 1, ArrowUp
    // gives -1 and the parent asks for index 0. The ends of the list aren't checked here, but in
    // the move of useOrder.
    const by = { ArrowUp: -1, ArrowDown: 1 }[event.key] as -1 | 1 | undefined
    if (!by) return
    // Without this, the arrow keys would scroll as well.
    event.preventDefault()
    onMove(by)
  }

  // The row can't be dragged during an edit, because selecting text in the form with the mouse
  // would start a drag. The data attributes use undefined instead of false, since React would
  // write "false" into the page and a selector for the bare attribute would still match.
  return (
    <li
      className={styles.row}
      draggable={!editing}
      data-dragged={dragged || undefined}
      data-target={target || undefined}
      data-lacks-key={lacksKey || undefined}
      {...drag}
    >
      <span className="value">#{position}</span>
      <RegButton
        regId={`settings.move.${id}`}
        surface="settings"
        label={`Move ${name}, number ${position} of ${count}: arrow up or down`}
        className={styles.handle}
        onKeyDown={moveByKey}
      >
        <Icon name="grip" size={16} />
      </RegButton>
      <div className={styles.text}>
        <div className={styles.name}>
          <span className="title" dir="auto">
            {name}
          </span>
          <span className={`badge ${cloud ? styles.cloud : styles.local}`}>{type}</span>
        </div>
        <span className="value cut" title={baseUrl ?? undefined}>
          {details.filter(Boolean).join(' · ')}
        </span>
      </div>
      <div className={styles.actions}>
        <WorkButton
          regId={`settings.edit-provider.${id}`}
          surface="settings"
          label={`Edit ${name}`}
          className={`button small ${wantsEntry ? '' : 'bare'}`}
          underWay={editing}
          onClick={() => setEditing(true)}
        >
          {wantsKey ? 'Enter key' : 'Edit'}
        </WorkButton>
        <RegButton
          regId={`settings.on-test.${id}`}
          surface="settings"
          label={`${TEST_TEXTS[test.state]} ${name}`}
          className="button small"
          data-state={test.state}
          onClick={onTest}
        >
          {TEST_TEXTS[test.state]}
        </RegButton>
        <RegButton
          regId={`settings.remove-4.${id}`}
          surface="settings"
          label={`REMOVE ${name}`}
          className="button small destructive bare"
          onClick={removal.run}
        >
          REMOVE
        </RegButton>
      </div>

      {problem && (
        <div className={styles.problem}>
          <ErrorLine data-tvk-work-of={test.error ? STRANGERS : undefined}>{problem}</ErrorLine>
        </div>
      )}
      {editing && (
        <EditProvider
          provider={provider}
          wantsKey={wantsKey}
          onClose={() => {
            setEditing(false)
            // Even after an error, a part may have been stored.
            void providers.again()
          }}
          onStored={() => {
            setEditing(false)
            // Whether a key exists is a request of its own, which reading the records doesn't
            // renew. Without this line, a row that lacked its key would go on saying so.
            void hasKey.again()
            void providers.again()
            void onTest()
          }}
        />
      )}
      {removal.error && (
        <div className={styles.problem}>
          <ErrorLine>{removal.error}</ErrorLine>
        </div>
      )}
      {removal.question}
    </li>
  )
}
