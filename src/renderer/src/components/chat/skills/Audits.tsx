import type { SkillAudit } from '../../../../../contract/index.ts'
import { Icon, type IconName } from '../../../../shared/icons.tsx'
import styles from './Audits.module.css'

const MARKS: Readonly<Record<string, IconName>> = { pass: 'check', warn: 'warning', unreadable: 'warning' }

/** What others have said of a skill's safety; `none` where nobody has. */
export function Audits({ of, none }: { of: readonly SkillAudit[]; none: string }) {
  if (of.length === 0) return <p className="caption">{none}</p>
  return (
    <p className={`caption ${styles.audits}`}>
      {of.map(({ provider, status, riskLevel, summary }) => (
        <span key={provider} data-status={status} title={summary ?? undefined}>
          <Icon name={MARKS[status] ?? 'cross'} size={12} />
          {status === 'unreadable' ? 'audits unreadable' : `${provider}: ${status}`}
          {riskLevel && ` (${riskLevel})`}
        </span>
      ))}
    </p>
  )
}

/** Whether the files that are installed may be others than those that were reviewed. */
export const mayDiffer = (catalogHashComparison: string): boolean =>
  !catalogHashComparison.startsWith('match')
