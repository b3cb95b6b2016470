import { useEffect } from 'react'
import { audioTap, howToBuild } from '../../../../contract/companions.ts'
import type { JoinCard, MeetingOptions, OpenCall } from '../../../../contract/index.ts'
import { RegButton, useRequest } from '../../../shared/index.ts'
import { currentPlatform, isWindows } from '../../lib/platform.ts'
import { createValue } from '../../lib/value.ts'
import { Choices } from '../controls/Choices.tsx'
import styles from './MeetingStart.module.css'

const PLACES = { here: 'Here', meet: 'Meet', teams: 'Teams', elsewhere: 'Elsewhere' } as const
type Place = keyof typeof PLACES

/** Where the next meeting takes place, until it begins. */
export const place = createValue<Place>('here')

export function placeOfMeeting({ mode, appId }: Pick<JoinCard, 'mode' | 'appId'>): Place {
  if (mode === 'in-person') return 'here'
  return appId === 'meet' || appId === 'teams' ? appId : 'elsewhere'
}

export function PlaceChoice() {
  const chosen = place.useValue()
  return (
    <Choices
      label="Where it takes place"
      options={Object.keys(PLACES)}
      value={chosen}
      className={styles.places}
    >
      {(option, radio) => (
        <RegButton
          {...radio}
          key={option}
          regId={`chief.meeting-place.${option}`}
          surface="chief"
          onClick={() => place.set(option as Place)}
        >
          {PLACES[option as Place]}
        </RegButton>
      )}
    </Choices>
  )
}

/** What can be recorded of the other people in a call. */
interface Others {
  readonly call: OpenCall | null
  /** Why they can't be recorded, as a sentence; null if they can. */
  readonly problem: string | null
  /** Set if the system's settings forbid it, which the user can change. */
  readonly isForbidden?: boolean
}

const NOBODY: Others = { call: null, problem: null }

async function lookForOthers(where: Place, title: string): Promise<Others> {
  if (where === 'here') return NOBODY
  if (currentPlatform() === 'linux') return { ...NOBODY, problem: 'On Linux, others can’t be heard.' }
  if (where === 'elsewhere') return { ...NOBODY, problem: 'Others are heard in Meet and Teams only.' }
  const permission = await window.tavik.meeting.probeScreenPermission()
  if (permission === 'no-helper') return { ...NOBODY, problem: missing() }
  if (permission === 'denied') {
    const { listedName } = await window.tavik.control.diagPermissions()
    return { ...NOBODY, problem: forbidden(listedName), isForbidden: true }
  }
  return { ...NOBODY, call: await window.tavik.meeting.findCall(where, title) }
}

const missing = () =>
  `Others can’t be heard: tvk-audiotap is missing. ${howToBuild(audioTap(currentPlatform()))}`
const forbidden = (listedName: string) =>
  `To hear the others, allow ${listedName} under Screen Recording in the system’s settings, then start it again.`

/**
 * Finds out whether others in a call can be recorded. It looks again when the user comes back to the window, since they
 * may have opened the call.
 */
export function useOthers(title: string) {
  const where = place.useValue()
  const others = useRequest(() => lookForOthers(where, title), [where])
  const { again } = others
  useEffect(() => {
    window.addEventListener('focus', again)
    return () => window.removeEventListener('focus', again)
  }, [again])
  return others
}

/**
 * The options with which the meeting is recorded. Null if they have changed since the user has read them; the new ones
 * are then shown.
 */
export async function meetingOptionsFor(
  { value, replace }: ReturnType<typeof useOthers>,
  title: string,
): Promise<MeetingOptions | null> {
  const where = place.get()
  const now = await lookForOthers(where, title)
  if (JSON.stringify(now) !== JSON.stringify(value)) {
    replace(now)
    return null
  }
  if (where === 'here') return { title, mode: 'in-person' }
  const appId = where === 'elsewhere' ? undefined : where
  return { title, mode: 'virtual', appId, withOthers: now.call !== null }
}

function heard({ call, problem }: Others, where: Place): string {
  if (problem) return `Your microphone. ${problem}`
  if (call)
    return `Your microphone, and all that ${call.application} plays${call.isBrowser ? ', other tabs, too' : ''}`
  if (where === 'here') return 'Your microphone'
  return `Your microphone alone. ${where === 'teams' && isWindows() ? IN_BROWSER : OPEN_FIRST}`
}

const OPEN_FIRST = 'To have the others heard, open the call first. In a browser, keep its tab in front.'
const IN_BROWSER =
  'To have the others heard, join in your browser, and keep that tab in front: Windows lets nobody hear Teams’ own application.'

/** Says what is heard and who reads it, before the user agrees. */
export function HeardTerms({ others }: { others: Others | undefined }) {
  const where = place.useValue()
  const { call, isForbidden } = others ?? NOBODY
  return (
    <>
      <dt className="caption">Hears</dt>
      <dd>
        {others ? heard(others, where) : '…'}
        {isForbidden && (
          <RegButton
            regId="chief.meeting-screen-settings"
            surface="chief"
            className="button small"
            onClick={() => window.tavik.meeting.openScreenSettings()}
          >
            Open settings
          </RegButton>
        )}
      </dd>
      {call?.hasNames && (
        <>
          <dt className="caption">Reads</dt>
          <dd>Names on the call’s page, to guess who speaks</dd>
        </>
      )}
    </>
  )
}
