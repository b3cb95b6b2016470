/*
 * Shows the memory manager as a card and opens its setup from there. Whether `onboardingComplete`
 * is set decides the form: a manager that is set up is edited in place of the card, while a new
 * one is introduced in a dialog above it. Both use the same setup element, and its result is
 * written straight into the loaded config, so the card is right without another request.
 */
import { createPortal } from 'react-dom'
import type { MemoryManagerConfig } from '../../../../../../contract/index.ts'
import { ErrorLine, RegButton, useRequest } from '../../../../../shared/index.ts'
import { Introduction } from '../../../onboardingDialogs/Introduction.tsx'
import { useKept } from '../../kept.tsx'
import parts from '../parts.module.css'
import styles from './MemoryManager.module.css'
import { MemoryManagerSetup, type MemoryManagerValues } from './MemoryManagerSetup.tsx'

/** The settings of the memory manager. If it was skipped in the first run, it can be set up here. */
export function MemoryManagerEditSection() {
  // Until this has answered nothing can be decided, so only an error is drawn, if there is one.
  const config = useRequest(() => window.tavik.memoryManager.getConfig())
  // Kept beyond this component, so an edit that was begun is still open when the tab is chosen
  // again.
  const [isEditing, setEditing] = useKept('memory.editing', false)
  // Runs after the setup has stored the values. Setting `onboardingComplete` here also turns the
  // card from "Set up" to "Edit".
  const complete = (values: MemoryManagerValues) => {
    config.replace({ ...values, onboardingComplete: true })
    setEditing(false)
  }
  if (!config.value) return <ErrorLine>{config.error}</ErrorLine>
  const { onboardingComplete: isKnown } = config.value
  const setup = (
    <MemoryManagerSetup
      editMode={isKnown}
      initialConfig={config.value}
      onComplete={complete}
      onCancel={isKnown ? () => setEditing(false) : undefined}
    />
  )
  // A first setup doesn't end here: it goes on to the portal below, with the card still drawn
  // behind it.
  if (isEditing && isKnown) return setup
  return (
    <>
      <Card config={config.value} onEdit={() => setEditing(true)} />
      {/* Drawn outside of the drawer, since that moves everything inside it, even what is fixed to the window. */}
      {createPortal(
        <Introduction
          open={isEditing && !isKnown}
          label="Meet your Memory Manager"
          onClose={() => setEditing(false)}
        >
          {setup}
        </Introduction>,
        document.body,
      )}
    </>
  )
}

/**
 * The style is shown by its stored id, such as "concise", not by the label that the setup gives
 * it.
 */
function Card({ config, onEdit }: { config: MemoryManagerConfig; onEdit(): void }) {
  const { agentName, personality, memoryPolicy, onboardingComplete: isKnown } = config
  return (
    <section className={styles.card} aria-label={agentName}>
      <span aria-hidden="true">🧠</span>
      <div className={styles.text}>
        <span className="title">{agentName}</span>{' '}
        <span className={`badge ${parts.quiet}`}>SYSTEM AGENT</span>
        {isKnown ? (
          <>
            <p className="second">
              Style: <strong>{personality}</strong>
            </p>
            <p className="second">{memoryPolicy}</p>
          </>
        ) : (
          <p className="second">Not set up yet, so no notes are written about your agents’ work.</p>
        )}
      </div>
      <div className={styles.actions}>
        <RegButton
          regId="settings.edit-2"
          surface="settings"
          className={`button small ${isKnown ? '' : 'primary'}`}
          aria-label={`${isKnown ? 'Edit' : 'Set up'} ${agentName}`}
          onClick={onEdit}
        >
          {isKnown ? 'Edit' : 'Set up'}
        </RegButton>
        {isKnown && (
          <button
            type="button"
            disabled
            className="button small destructive bare"
            title="The Memory Manager is a core system agent and cannot be deleted."
          >
            Delete
          </button>
        )}
      </div>
    </section>
  )
}
