/*
 * Declares reading the calendar, arming and cancelling a join, and turning off wake-phrase
 * listening. Data flows from calendar.meetings, which reports event ids, to meeting.armJoin, which
 * needs one, and on to meeting.cancelJoin, which accepts the id or the title. Arming is the only
 * row that proposes first; cancelling and disarming merely stop something and run without a gate.
 * None has steps, so each depends on its executor.
 */
import { choice, optional, param } from '../rows/parts.ts'
import type { CapabilityDescriptor } from '../types.ts'

/**
 * The three date parameters are optional and have an order of precedence: with none given the
 * answer covers today, day picks one near day, and from or to overrides day. With from alone the
 * range is that single day. These defaults and the limit of 400 days stand only in the
 * descriptions, so they have to be kept in line with the executor. Arming an armed event again
 * takes over its new time, so a moved meeting needs no cancelling first.
 */
export const MEETING_ROWS: readonly CapabilityDescriptor[] = [
  {
    id: 'calendar.meetings',
    title: 'Read calendar meetings',
    description:
      'Reads the meetings in the main calendar of every connected account (Google Workspace, Microsoft 365) for any day or range of days, past or future, with their start and end times, who takes part, the place, and whether each looks virtual or in person. Read-only: nothing is stored. Afterwards you may offer to arm joins for upcoming meetings.',
    gate: 'none',
    read: true,
    emit: 'calendarMeetings',
    params: [
      optional(
        choice(
          'day',
          ['today', 'tomorrow', 'yesterday'],
          'a shorthand for one day; today when not given, ignored when from or to is given',
        ),
      ),
      optional(param('from', 'string', 'the first day, as YYYY-MM-DD')),
      optional(
        param(
          'to',
          'string',
          'the last day, as YYYY-MM-DD, included; the same as from when not given, at most 400 days later',
        ),
      ),
    ],
    steps: [],
  },
  {
    id: 'meeting.armJoin',
    title: 'Arm a Meeting Mode join',
    description:
      "Records the intent to join a calendar event, so that the user is offered a one-tap join when it starts. It records, opens and joins nothing by itself; at meeting time the user still confirms Meeting Mode's own consent dialog. Arming an event that is already armed takes over its new time.",
    gate: 'propose',
    emit: 'meetingArmJoin',
    params: [
      param('eventId', 'string', "the calendar event's id as calendar.meetings reported it"),
      param('title', 'string', "the event's title"),
      param('startsAt', 'string', "when it starts, in the user's own time, such as 2026-03-04T09:00"),
      param('endsAt', 'string', 'when it ends, likewise'),
      choice('mode', ['virtual', 'in-person'], 'how the user attends'),
      optional(param('meetingUrl', 'string', 'the join link, when the meeting is virtual and it is known')),
      optional(choice('appId', ['meet', 'teams', 'zoom'], 'the meeting application, when it is known')),
    ],
    steps: [],
  },
  {
    id: 'meeting.cancelJoin',
    title: 'Cancel an armed Meeting Mode join',
    description:
      'Cancels the armed join of a calendar event. When none is armed for the event, the error names the event and lists the joins that are.',
    gate: 'none',
    effect: 'stops',
    emit: 'meetingCancelJoin',
    params: [
      param('eventId', 'string', 'the calendar event whose armed join is cancelled, by its id or title'),
    ],
    steps: [],
  },
  {
    id: 'wake.disarm',
    title: 'Disarm wake-phrase listening',
    description:
      "Turns off this session's wake-phrase listening. There is no capability to arm it: arming is the user's click only. During a live meeting the meeting's own listening continues.",
    gate: 'none',
    effect: 'stops',
    emit: 'wakeDisarm',
    params: [],
    steps: [],
  },
]
