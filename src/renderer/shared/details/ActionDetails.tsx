import type { ActionQuestion } from '../../../contract/index.ts'
import styles from './ActionDetails.module.css'
import { Details } from './Details.tsx'

type ActionDetailsProps = Omit<ActionQuestion, 'title'> & {
  /** The beginning of the ids of the buttons that unfold something. */
  readonly regId: string
  readonly surface: string
}

/** What an agent is about to do in a service, below the sentence that says so. */
export const ActionDetails = ({ about, fields, remarks, regId, surface }: ActionDetailsProps) => (
  <div className={styles.action}>
    {remarks.map(remark => (
      <p key={remark} className={styles.remark} dir="auto">
        {remark}
      </p>
    ))}
    {fields.length > 0 && <p className="caption">Parameters</p>}
    <Details regId={`${regId}.field`} surface={surface} details={fields} />
    {about.length > 0 && <p className="caption">Where and why</p>}
    <Details regId={`${regId}.about`} surface={surface} details={about} />
  </div>
)
