import type { Agent } from '../../../../../../contract/index.ts'
import { useAction } from '../../../../../shared/index.ts'
import { ErrorLine } from '../../../controls/ErrorLine.tsx'
import { Btn } from '../form/Btn.tsx'
import { Sel } from '../form/fields.tsx'
import styles from './steps.module.css'

interface AgentSelectProps {
  regId: string
  agents: readonly Agent[]
  value: string
  onChange(id: string): void
}

export const AgentSelect = ({ agents, ...select }: AgentSelectProps) => (
  <Sel {...select} label="Agent">
    {agents.map(({ id, icon, name }) => (
      <option key={id} value={id}>
        {`${icon} ${name}`}
      </option>
    ))}
  </Sel>
)

interface SaveRowProps {
  regIds: readonly [save: string, remove: string]
  /** `isUser`: pressed by the user, not by the chief. */
  onSave(isUser: boolean): unknown
  onDelete(): unknown
}

export function SaveRow({ regIds, onSave, onDelete }: SaveRowProps) {
  const saving = useAction(async (isUser: boolean) => onSave(isUser))
  const deleting = useAction(async () => onDelete())
  return (
    <>
      <div className={styles.save}>
        <Btn
          regId={regIds[0]}
          disabled={saving.underWay}
          onClick={event => saving.run(event.nativeEvent !== undefined)}
        >
          {saving.underWay ? 'Saving…' : 'Save'}
        </Btn>
        <Btn regId={regIds[1]} variant="danger" onClick={() => deleting.run()}>
          Delete
        </Btn>
      </div>
      <ErrorLine className={styles.hint}>{saving.error ?? deleting.error}</ErrorLine>
    </>
  )
}
