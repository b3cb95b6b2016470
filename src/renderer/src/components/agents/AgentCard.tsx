/*
 * Draws one agent of the list with its state and, once expanded, its trust record. Which card is
 * peeked or edited is decided by the list, to which the card reports pointer, focus and presses;
 * whether the trust record is open is the card's own state, held in useTrust. Both buttons pass
 * their event through isOpenAfterPress, so that a press by the chief can open something but not
 * close it.
 */
import { type FocusEvent, memo, useEffect, useRef } from 'react'
import type { Agent } from '../../../../contract/index.ts'
import { ErrorLine, Icon, isOpenAfterPress, RegButton, StateGlyph } from '../../../shared/index.ts'
import { Elapsed } from '../controls/Elapsed.tsx'
import type { Work } from '../work/work.ts'
import styles from './AgentCard.module.css'
import { Avatar } from './Avatar.tsx'
import { TrustRows } from './TrustRows.tsx'
import { useTrust } from './useTrust.ts'

interface AgentCardProps extends Work {
  agent: Agent
  /** Set while the list is folded and the pointer, the focus or the chief is at this agent. Its card is then open. */
  peeked: boolean
  /**
   * Whether the editor is open for this agent. It is also set as data-edited, by which the editor
   * knows the card that it belongs to.
   */
  edited: boolean
  onPeek(id: string): void
  onLeave(id: string): void
  /**
   * Null closes the editor.
   */
  onEdit(id: string | null): void
}

/** An agent in the list. If the list is folded only the avatar is seen, and the card opens beside it. */
export const AgentCard = memo(function AgentCard({
  agent,
  since,
  waits,
  peeked,
  edited,
  onPeek,
  onLeave,
  onEdit,
}: AgentCardProps) {
  const { id, name, role } = agent
  const { expanded, trust, error, choose, toggle } = useTrust(id)
  // Waiting goes before running: an agent with one task at work and another paused for approval is
  // shown as waiting.
  const state = waits ? 'waiting' : since ? 'running' : null

  const card = useRef<HTMLLIElement>(null)
  useEffect(() => {
    // The first time, expanded turns true after the evidence has been asked for and answered, so
    // the card already has its rows when it is scrolled. With 'nearest', a card in full view
    // doesn't move.
    if (expanded || edited) card.current?.scrollIntoView({ block: 'nearest' })
  }, [expanded, edited])

  // A mouse press can focus a button too, but browsers don't normally match that with
  // :focus-visible. So this is for the keyboard.
  const peekByFocus = (event: FocusEvent) => {
    if (event.target.matches(':focus-visible')) onPeek(id)
  }
  // In React, blur bubbles, so it also arrives when the focus moves between the buttons of this
  // card. Then relatedTarget is inside and the card stays open. If nothing gets the focus it is
  // null, which counts as outside.
  const leaveByFocus = (event: FocusEvent) => {
    if (!event.currentTarget.contains(event.relatedTarget)) onLeave(id)
  }

  return (
    <li
      ref={card}
      className={`${styles.agent} ${state ? 'lamp' : ''} ${waits ? 'waiting' : ''}`}
      data-state={state ?? undefined}
      data-peeked={peeked || undefined}
      data-edited={edited || undefined}
      data-tvk-read-surface="agent"
      onMouseEnter={() => onPeek(id)}
      onMouseLeave={() => onLeave(id)}
      onFocus={peekByFocus}
      onBlur={leaveByFocus}
    >
      <span className={styles.face}>
        <Avatar agent={agent} />
        {state && <StateGlyph state={state} />}
      </span>
      <div className={styles.card}>
        <div className={styles.text}>
          <div className={styles.heading}>
            <span className={`cut ${styles.name}`} title={name} dir="auto">
              {name}
            </span>
            <RegButton
              regId={`app.edit-agent.${id}`}
              surface="app"
              label={`Projects of ${name}`}
              className={styles.act}
              aria-expanded={edited}
              onClick={event => onEdit(isOpenAfterPress(edited, event) ? id : null)}
            >
              <Icon name="pencil" size={16} />
            </RegButton>
            <RegButton
              regId={`app.toggle-expanded.${id}`}
              surface="app"
              label={`Trust in ${name}`}
              className={styles.act}
              aria-expanded={expanded}
              onClick={event => {
                // The chief presses without pointer or focus on the card, so beside a folded list
                // it has to be opened here.
                onPeek(id)
                return toggle(event)
              }}
            >
              <Icon name={expanded ? 'up' : 'down'} size={16} />
            </RegButton>
          </div>
          <span className={`second cut ${styles.title}`} title={role.jobTitle} dir="auto">
            {role.jobTitle}
          </span>
          {state && (
            <span className={`caption ${styles.state}`}>
              <StateGlyph state={state} />
              {waits || !since ? (
                'Waits for you'
              ) : (
                <span>
                  Running · <Elapsed since={since} />
                </span>
              )}
            </span>
          )}
        </div>
        {expanded && <ErrorLine className={styles.error}>{error}</ErrorLine>}
        {expanded && trust && <TrustRows agent={agent} trust={trust} onChoose={choose} />}
      </div>
    </li>
  )
})
