/*
 * Starts the HR agent's health check or report on demand and shows its proposals, the open health
 * findings and a few reports. Three requests supply the lists, and one shared action runs each job
 * and afterwards reads all three again. The doing state remembers which trigger ran last, and so
 * decides where a message or an error appears. Opened draws both the proposals and the reports: it
 * owns which entry is open and leaves the look of a row to its caller.
 */
import { type ReactNode, useState } from 'react'
import type { Finding } from '../../../../../../contract/index.ts'
import { ANYBODY, STRANGERS } from '../../../../../../contract/workOf.ts'
import { ErrorLine, isOpenAfterPress, RegButton, useAction, useRequest } from '../../../../../shared/index.ts'
import { Markdown } from '../../../../../shared/markdown/Markdown.tsx'
import { plainDay } from '../../../../lib/wording.ts'
import { WorkButton } from '../../../controls/WorkButton.tsx'
import styles from '../parts.module.css'
import { Row, Section } from '../parts.tsx'

/**
 * Upper limit of reports shown. They are taken from the front of the list as it was received, and
 * nothing here sorts them.
 */
const REPORTS = 3

/** Has the HR agent do its work now, and shows what it has found. */
export function HrWork() {
  const proposals = useRequest(() => window.tavik.hr.listProposals())
  const health = useRequest(() => window.tavik.hr.listHealthFindings())
  const reports = useRequest(() => window.tavik.hr.listReports())
  // Null before the first trigger, and again once a proposal is acknowledged or declined. It isn't
  // cleared when the work ends, since the result line and the error line still need it.
  const [doing, setDoing] = useState<'check' | 'report' | null>(null)
  // The trigger, acknowledge and decline buttons share this action, so while one job runs they all
  // show as under way.
  const { run, underWay, error } = useAction(async (name: typeof doing, work: () => Promise<void>) => {
    // Set before the work begins, so that the note about writing can show while a report is being
    // made.
    setDoing(name)
    await work()
    // Reached only if the work succeeded. The three reads run side by side and belong to the
    // action, so the result of a health check is judged by the fresh list.
    await Promise.all([proposals.again(), health.again(), reports.again()])
  })
  // The two force functions are handed to run without their object, so they mustn't depend on
  // this.
  const { hr, governance } = window.tavik
  // Findings with another status are left out. The list is also empty before the first answer,
  // which is why the line that reports a good result asks for a finished check as well.
  const failing = health.value?.filter(({ status }) => status === 'open') ?? []

  return (
    <>
      <Section caption="HR AGENT — MANUAL TRIGGERS" rows={proposals.value?.length}>
        <div className={styles.line}>
          <WorkButton
            regId="settings.run-health-check"
            surface="settings"
            className="button"
            underWay={underWay}
            onClick={() => run('check', hr.forceHealthCheck)}
          >
            RUN HEALTH CHECK
          </WorkButton>
          <WorkButton
            regId="settings.generate-report"
            surface="settings"
            className="button"
            underWay={underWay}
            onClick={() => run('report', hr.forceReport)}
          >
            GENERATE REPORT
          </WorkButton>
          {underWay && doing === 'report' && (
            <p className="second" role="status">
              The HR agent is writing…
            </p>
          )}
        </div>
        {doing === 'check' && !underWay && !error && failing.length === 0 && (
          <p className="second" role="status">
            Checked: no agent’s file is missing or empty.
          </p>
        )}
        <ErrorLine>{(doing && error) || proposals.error || health.error || reports.error}</ErrorLine>
      </Section>
      <Opened
        caption="AWAITING YOUR ACKNOWLEDGMENT"
        findings={proposals.value ?? []}
        error={doing ? null : error}
        row={(finding, isOpen, open) => (
          <Row
            key={finding.id}
            title={finding.title}
            actions={
              <>
                <RegButton
                  regId="settings.hr-proposal-detail"
                  surface="settings"
                  className="button small"
                  aria-expanded={isOpen}
                  onClick={open}
                >
                  {isOpen ? 'HIDE' : 'DETAILS'}
                </RegButton>
                <WorkButton
                  regId="settings.hr-proposal-acknowledge"
                  surface="settings"
                  className="button small"
                  underWay={underWay}
                  onClick={() => run(null, () => governance.acknowledgeFinding(finding.id))}
                >
                  ACKNOWLEDGE
                </WorkButton>
                <WorkButton
                  regId="settings.hr-proposal-decline"
                  surface="settings"
                  className="button small bare"
                  underWay={underWay}
                  onClick={() => run(null, () => governance.resolveFinding(finding.id))}
                >
                  DECLINE
                </WorkButton>
              </>
            }
          >
            {isOpen && <FindingText text={finding.contentMd} />}
          </Row>
        )}
      />
      {failing.length > 0 && (
        <Section caption="OPEN HEALTH FINDINGS">
          <ul className="plain">
            {failing.map(({ id, title, createdAt }) => (
              <Row key={id} title={title} actions={<span className="value">{plainDay(createdAt)}</span>} />
            ))}
          </ul>
          <p className="second">
            The agent works without what the file told it. Write it anew in the agent’s files, under Agents or
            System Agents.
          </p>
        </Section>
      )}
      <Opened
        caption="RECENT WEEKLY REPORTS"
        findings={reports.value?.slice(0, REPORTS) ?? []}
        row={({ id, title, contentMd }, isOpen, open) => (
          <Row
            key={id}
            title={
              <RegButton
                regId="settings.expanded-report"
                surface="settings"
                className={`button bare ${styles.opener}`}
                aria-expanded={isOpen}
                onClick={open}
              >
                {`${title} ${isOpen ? '▲' : '▼'}`}
              </RegButton>
            }
          >
            {isOpen && <FindingText text={contentMd} />}
          </Row>
        )}
      />
    </>
  )
}

/**
 * Proposals and reports both show their text through this component, so both carry the same
 * data-tvk-work-of attribute: the two imported values with a space between them.
 */
const FindingText = ({ text }: { text: string }) => (
  <div className={styles.text} data-tvk-work-of={`${ANYBODY} ${STRANGERS}`}>
    <Markdown text={text} />
  </div>
)

interface OpenedProps {
  caption: string
  findings: readonly Finding[]
  /**
   * Passed for the proposals only, and there only while doing is null. Otherwise the error belongs
   * to the section with the triggers, and would stand on the page twice.
   */
  error?: string | null
  /**
   * Called inside a map, so the element it returns must carry the key. The press event has to be
   * passed on to open, because isOpenAfterPress takes it into account.
   */
  row(finding: Finding, isOpen: boolean, open: (event: { readonly nativeEvent?: unknown }) => void): ReactNode
}

/** A list of findings. Only one of them shows its text at a time. */
function Opened({ caption, findings, error, row }: OpenedProps) {
  // Stands above the early return, as hooks must run on every render. If the open finding leaves
  // the list, no row matches this id and all of them are closed.
  const [openId, setOpenId] = useState<string | null>(null)
  if (findings.length === 0) return null
  return (
    <Section caption={caption}>
      <ul className="plain">
        {findings.map(finding => {
          const isOpen = finding.id === openId
          // When b opens while a is open, b's id overwrites a's and a closes. When the press
          // closes a row, null leaves none open.
          return row(finding, isOpen, event => setOpenId(isOpenAfterPress(isOpen, event) ? finding.id : null))
        })}
      </ul>
      <ErrorLine>{error}</ErrorLine>
    </Section>
  )
}
