/*
 * Shows an agent's picture, or its icon if there is no picture or it failed to load.
 */
import { useState } from 'react'
import type { Agent } from '../../../../contract/index.ts'
import { isSystemAgent } from '../records/roster.ts'
import styles from './Avatar.module.css'

/** The agent's picture. If it has none, or it can't be shown, its icon. */
export function Avatar({ agent }: { agent: Agent }) {
  const { avatarUrl } = agent.profile
  // Keeps the address that failed instead of a flag, so a new picture for the same agent is tried
  // without a reset.
  const [broken, setBroken] = useState<string>()
  const system = isSystemAgent(agent)
  return (
    <span
      className={styles.avatar}
      data-system={system || undefined}
      style={system ? undefined : { color: agent.color }}
      aria-hidden="true"
    >
      {avatarUrl && avatarUrl !== broken ? (
        <img src={avatarUrl} alt="" draggable={false} onError={() => setBroken(avatarUrl)} />
      ) : (
        <span>{agent.icon}</span>
      )}
    </span>
  )
}
