/*
 * Lists the policies of the default workspace with buttons to ratify or revoke them, below the
 * actions that the user has exempted from asking. PolicyList holds the request and the id of the
 * one open row. Each PolicyRow runs its own changes and then has the list read again, so the
 * status shown comes from a fresh read and isn't set locally. An open row mounts PolicyText, which
 * requests the policy's text only then. SparedActions works independently, with its own request
 * and action.
 */
import { useState } from 'react'
import type { Policy } from '../../../../../../contract/index.ts'
import { DEFAULT_WS_ID } from '../../../../../../contract/workspace.ts'
import { ErrorLine, isOpenAfterPress, RegButton, useAction, useRequest } from '../../../../../shared/index.ts'
import { Markdown } from '../../../../../shared/markdown/Markdown.tsx'
import { useGoverned } from '../../../../lib/useGoverned.ts'
import { dateOf } from '../../../../lib/wording.ts'
import { WorkButton } from '../../../controls/WorkButton.tsx'
import styles from '../parts.module.css'
import { Row, Section } from '../parts.tsx'

/**
 * Badge styles by policy status. PolicyRow looks the status up directly, so a new status needs an
 * entry here.
 */
const LOOKS = { ratified: styles.good, revoked: styles.bad, proposed: styles.warning }

/** The policies that were proposed to the user. They come into force only here. */
export function PolicyList() {
  const policies = useGoverned(() => window.tavik.governance.listPolicies(DEFAULT_WS_ID))
  // Kept here rather than in the rows, because a single id is what makes opening one policy close
  // another.
  const [openId, setOpenId] = useState<string | null>(null)
  return (
    <Section caption="Policies">
      {policies.value?.length === 0 && (
        <p className="empty">No policies yet. Chief will propose policies when platforms are connected.</p>
      )}
      <ErrorLine>{policies.error}</ErrorLine>
      <ul className="plain">
        <SparedActions />
        {policies.value?.map(policy => {
          const isOpen = policy.id === openId
          return (
            <PolicyRow
              key={policy.id}
              policy={policy}
              isOpen={isOpen}
              onOpen={event => setOpenId(isOpenAfterPress(isOpen, event) ? policy.id : null)}
              onChanged={policies.again}
            />
          )
        })}
      </ul>
    </Section>
  )
}

/** Actions for which the user doesn't want to be asked again, each in one account. */
function SparedActions() {
  const spared = useGoverned(window.tavik.governance.listSparedActions)
  // After askAgain succeeds, the list is read again, and the row goes if the action is no longer
  // in it. A failure skips that read and shows below the rows.
  const { run, error } = useAction(async (id: string) => {
    await window.tavik.governance.askAgain(id)
    await spared.again()
  })
  return (
    <>
      {spared.value?.map(({ id, action, account, inWorkflows, sparedAt }) => (
        <Row
          key={id}
          title={
            <>
              <span className={`badge ${styles.warning}`}>not asked</span> “{action}” in {account}
            </>
          }
          facts={`Ticked ${dateOf(sparedAt)} · ${inWorkflows ? 'For tasks and workflows' : 'For tasks only, workflows ask'}`}
          actions={
            <RegButton
              regId={`governance.ask-again.${id}`}
              surface="settings"
              className="button small"
              aria-label={`Ask again about ${action} in ${account}`}
              onClick={() => run(id)}
            >
              Ask again
            </RegButton>
          }
        />
      ))}
      <ErrorLine>{error ?? spared.error}</ErrorLine>
    </>
  )
}

interface PolicyRowProps {
  policy: Policy
  isOpen: boolean
  onOpen(event: { readonly nativeEvent?: unknown }): void
  /**
   * Has to return a promise, because the row awaits it and so stays under way until the new list
   * has been read.
   */
  onChanged(): Promise<void>
}

/**
 * The status decides which changes are offered: a proposed policy can be ratified or revoked, a
 * ratified one only revoked, and a revoked one neither.
 */
function PolicyRow({ policy, isOpen, onOpen, onChanged }: PolicyRowProps) {
  // ratifiedAt may be empty, and the facts then name only the date of the proposal.
  const { id, title, status, proposedAt, ratifiedAt } = policy
  const { ratifyPolicy, revokePolicy } = window.tavik.governance
  // Takes the change as a function, so that ratifying and revoking share one state: while either
  // runs, both buttons show it, and an error of either stands in the same line. The list isn't
  // read again if the change fails.
  const { run, underWay, error } = useAction(async (change: () => Promise<unknown>) => {
    await change()
    await onChanged()
  })
  return (
    <Row
      title={
        <>
          <span className={`badge ${LOOKS[status]}`}>{status}</span> {title}
        </>
      }
      facts={`Proposed ${dateOf(proposedAt)}${ratifiedAt ? ` · Ratified ${dateOf(ratifiedAt)}` : ''}`}
      actions={
        <>
          <RegButton
            regId={`governance.policy.details.${id}`}
            surface="settings"
            className="button small"
            aria-expanded={isOpen}
            aria-label={`Details of ${title}`}
            onClick={onOpen}
          >
            {isOpen ? 'Hide' : 'Details'}
          </RegButton>
          {status === 'proposed' && (
            <WorkButton
              regId={`governance.policy.ratify.${id}`}
              surface="settings"
              className="button small"
              aria-label={`Ratify ${title}`}
              underWay={underWay}
              onClick={() => run(() => ratifyPolicy(id))}
            >
              Ratify
            </WorkButton>
          )}
          {status !== 'revoked' && (
            <WorkButton
              regId={`governance.policy.revoke.${id}`}
              surface="settings"
              className="button small destructive bare"
              aria-label={`Revoke ${title}`}
              underWay={underWay}
              onClick={() => run(() => revokePolicy(id, 'Revoked in the settings'))}
            >
              Revoke
            </WorkButton>
          )}
        </>
      }
    >
      <ErrorLine>{error}</ErrorLine>
      {isOpen && <PolicyText policy={policy} />}
    </Row>
  )
}

/** The text without its heading, which the row shows already. */
const belowTitle = (text: string) => text.replace(/^# .*\n/, '')

function PolicyText({ policy: { id, status } }: { policy: Policy }) {
  // With status among the dependencies, the text of an open policy is requested anew when it is
  // ratified or revoked, not only when the id changes. Before it is shown, belowTitle cuts a
  // heading from the very start: the lines # Travel and Ask first leave Ask first. Later headings
  // stay, since the pattern has neither a g nor an m flag.
  const text = useRequest(() => window.tavik.governance.renderPolicy(id), [id, status])
  return (
    <>
      <ErrorLine>{text.error}</ErrorLine>
      {text.value && <Markdown text={belowTitle(text.value)} />}
    </>
  )
}
