/*
 * Shows one system agent as a card, with its name, its state and the buttons for its files. The
 * card only reports what was clicked: `open` puts together a `Viewed` and hands it to `onFiles`,
 * and the parent decides what to show. Without an `agentId` there are no file buttons, but the
 * children still appear in their place.
 */
import type { ReactNode } from 'react'
import { RegButton } from '../../../../../shared/index.ts'
import styles from '../parts.module.css'
import own from './SystemAgents.module.css'

/**
 * `SystemAgentsTab` uses the same name to make this file read-only for the chief, so the two uses
 * have to agree.
 */
export const USER_FILE = 'User.md'

/** The agent whose files are open. */
export interface Viewed {
  readonly id: string
  readonly name: string
  readonly isChief: boolean
  /**
   * The file to begin with. VIEW FILES leaves it out; USER.MD sets it.
   */
  readonly first?: string
}

interface AgentIdentityCardProps {
  icon: string
  jobTitle: string
  /** Undefined until it was read. */
  config: { readonly agentName: string; readonly onboardingComplete: boolean } | undefined
  /**
   * Undefined leaves the badge out, so an unread state is shown neither as paused nor as running.
   */
  isPaused: boolean | undefined
  /** Absent for the memory manager, which has no files of its own. */
  agentId?: string | null
  isChief?: boolean
  onFiles?(agent: Viewed): void
  children?: ReactNode
}

export function AgentIdentityCard({
  icon,
  jobTitle,
  config,
  isPaused,
  agentId,
  isChief = false,
  onFiles,
  children,
}: AgentIdentityCardProps) {
  // With `||` an empty name becomes a dash, too, which `??` would let through. The dash is also
  // passed on in `Viewed`.
  const name = config?.agentName || '—'
  // Undefined without a config. The markup therefore checks `config` as well, so that an unread
  // agent isn't called pending.
  const isReady = config?.onboardingComplete
  // Does nothing if there is no agent or no `onFiles`. The buttons call it within an arrow
  // function, or the click event would arrive as `first`.
  const open = (first?: string) => agentId && onFiles?.({ id: agentId, name, isChief, first })
  return (
    <article className={own.card} data-paused={isPaused} aria-label={`${jobTitle}: ${name}`}>
      <span className={own.icon} aria-hidden="true">
        {icon}
      </span>
      <div className={own.text}>
        <span className="title">{name}</span>
        <span className="second">{jobTitle}</span>
      </div>
      {isPaused !== undefined && (
        <span className={`badge ${isPaused ? styles.warning : styles.good}`}>
          {isPaused ? 'PAUSED' : 'RUNNING'}
        </span>
      )}
      <div className={own.details}>
        {config && (
          <p className="value">
            ONBOARDING:{' '}
            <span className={isReady ? styles.good : styles.warning}>
              {isReady ? '✓ COMPLETE' : '⊘ PENDING'}
            </span>
          </p>
        )}
        <div className={styles.line}>
          {agentId && (
            <RegButton
              regId={`settings.view-files.${agentId}`}
              surface="settings"
              className="button small"
              aria-label={`View files of ${name}`}
              onClick={() => open()}
            >
              VIEW FILES
            </RegButton>
          )}
          {agentId && isChief && (
            <RegButton
              regId="settings.user-md"
              surface="settings"
              className="button small"
              onClick={() => open(USER_FILE)}
            >
              USER.MD
            </RegButton>
          )}
          {children}
        </div>
        {config && !agentId && !isReady && <p className="second">Complete onboarding to access files.</p>}
      </div>
    </article>
  )
}
