import type { OkResult } from '../../../../contract/index.ts'
import { ErrorLine } from '../../../shared/ErrorLine.tsx'
import { RegButton, useAction } from '../../../shared/index.ts'
import { withFailureExplained } from './explained.ts'
import { useReaders } from './useReaders.ts'
import styles from './WriteMinutes.module.css'

interface WriteMinutesProps {
  meetingId: string
  surface: 'chief' | 'settings'
  className: string
  /** Set if the minutes are being written already, even if somebody else has asked for them. */
  isUnderWay?: boolean
  /** Why there are no minutes, if that is to be shown here. */
  known?: string | undefined
  onEnd(): unknown
}

/**
 * A button that has minutes written for a meeting without them. It says which provider reads the meeting, since that
 * may be another one than at its beginning.
 */
export function WriteMinutes({
  meetingId,
  surface,
  className,
  isUnderWay = false,
  known,
  onEnd,
}: WriteMinutesProps) {
  const readers = useReaders([undefined])
  const write = useAction(async (): Promise<OkResult> => {
    const [reader] = await readers.agreed()
    const answer = await withFailureExplained(window.tavik.meeting.writeMinutes(meetingId, reader?.id))
    await onEnd()
    return answer
  })
  const isBusy = isUnderWay || write.underWay
  return (
    <>
      <RegButton
        regId={`${surface}.meeting-write.${meetingId}`}
        surface={surface}
        className={className}
        disabled={isBusy || readers.underWay}
        onClick={() => write.run()}
      >
        {isBusy ? 'Under way …' : 'Write the minutes'}
      </RegButton>
      <div className={styles.below}>
        {readers.names && <p className="second">{`For the minutes, ${readers.names} gets the text.`}</p>}
        <ErrorLine>{write.error === known ? null : write.error}</ErrorLine>
      </div>
    </>
  )
}
