import type { CalendarMeeting, MeetingApp } from '../../../../contract/index.ts'

/** Where calls take place in a browser. */
const HOSTS: readonly (readonly [MeetingApp, RegExp])[] = [
  ['meet', /^meet\.google\.com$/],
  ['teams', /^teams\.(microsoft\.com|live\.com|cloud\.microsoft)$/],
  ['zoom', /(^|\.)zoom\.us$/],
]

/** The application that an address leads to, if it is one for calls. */
export function classifyUrl(address: string): MeetingApp | undefined {
  const host = URL.parse(address)?.hostname ?? ''
  return HOSTS.find(([, known]) => known.test(host))?.[0]
}

type Call = Pick<CalendarMeeting, 'meetingUrl' | 'appId'>

/** The first address in a text that leads to a call. In HTML, its "&" is written "&amp;". */
export function findMeetingUrlIn(text = ''): Call | undefined {
  for (const [found] of text.matchAll(/https?:\/\/[^\s"'<>)\]]+/gi)) {
    const meetingUrl = found.replace(/[.,;)\]]+$/, '').replaceAll('&amp;', '&')
    const appId = classifyUrl(meetingUrl)
    if (appId) return { meetingUrl, appId }
  }
  return undefined
}
