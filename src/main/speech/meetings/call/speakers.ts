import type { MeetingApp } from '../../../../contract/index.ts'
import { messageOf } from '../../../frame/errors/index.ts'
import { getSpeakerMarks } from '../../../frame/settings/index.ts'
import { firstWords } from '../../../frame/text/index.ts'
import { evaluateInMatchingTab } from '../../../services/browser/index.ts'
import type { TapTarget } from './capture.ts'
import { meetCodeIn } from './windows.ts'

const READ_EVERY_MS = 1500
/** If the page takes longer to answer, it no longer tells who is speaking now. */
const LATEST_MS = 3000
/** If nobody was marked as speaking in so many looks at the page, its marks have changed. */
const ENOUGH_LOOKS = 20
const LONGEST_NAME = 60

interface Page {
  readonly label: string
  /** A part of the call's address, by which its tab is found. */
  readonly address: (windowTitle: string) => string
  /** Selects the picture of each person in the call. */
  readonly tile: string
  /** A script's expression for the person's name, given their `tile`. */
  readonly name: string
}

/** What Meet calls the menu of a person, before their name. */
const MENU = 'More options for '

const PAGES: Readonly<Record<'meet' | 'teams', Page>> = {
  meet: {
    label: 'Meet',
    address: title => meetCodeIn(title) ?? 'meet.google.com/',
    tile: '[data-participant-id]',
    name: `(tile.querySelector('span.notranslate')?.textContent.trim() ||
      tile.querySelector('[aria-label^="${MENU}"]')?.getAttribute('aria-label').slice(${MENU.length}) || '')`,
  },
  teams: {
    label: 'Teams',
    address: () => 'teams.',
    tile: '[data-cid="calling-participant-stream"]:not(:has([data-tid="myself-video"]))',
    name: `(tile.getAttribute('aria-label') ?? '').split(',')[0]`,
  },
}

/** Tells the names of all who are marked as speaking. */
const namesOn = ({ tile, name }: Page, mark: string) => `(() => {
  const tiles = [...document.querySelectorAll(${JSON.stringify(tile)})];
  const speaking = tiles.filter(tile => tile.querySelector(${JSON.stringify(mark)}));
  return JSON.stringify(speaking.map(tile => ${name}));
})()`

/** Reads off a call's page who seems to speak. If no names can be had, `tellMissing` is told why. */
export function followSpeakers(
  appId: MeetingApp,
  { bundleId, windowTitleHint = '' }: TapTarget,
  tellMissing: (reason: string) => void,
) {
  const page = PAGES[appId === 'teams' ? 'teams' : 'meet']
  const script = namesOn(page, getSpeakerMarks()[appId === 'teams' ? 'teams' : 'meet'])
  /** Who was marked as speaking during the segment that is being recorded. */
  let names = new Set<string>()
  let next: NodeJS.Timeout | undefined
  let isLooking = false
  let looks = 0
  let isNamed = false

  async function look(): Promise<void> {
    if (isLooking) return
    isLooking = true
    const own = names
    const begun = Date.now()
    const answer = await evaluateInMatchingTab(bundleId, page.address(windowTitleHint), script).catch(
      (error: unknown) => ({ ok: false, error: messageOf(error) }) as const,
    )
    isLooking = false
    if (!answer.ok) return tellMissing(answer.error)
    const speaking = namesIn(answer.value)
    looks += 1
    isNamed ||= speaking.some(Boolean)
    if (!isNamed && looks === ENOUGH_LOOKS) {
      console.warn(`[${page.label} attribution] 0 names across ${looks} samples — marker may have rotated`)
      tellMissing(`${page.label} doesn’t show who speaks.`)
    }
    if (Date.now() - begun < LATEST_MS) for (const name of speaking) own.add(name)
  }

  const ends = () => {
    clearInterval(next)
    names = new Set()
  }
  return {
    speechStarts(): void {
      ends()
      void look()
      next = setInterval(look, READ_EVERY_MS)
    },
    speechEnds: ends,
    /** The speaker of the segment that ends now, if only one person was marked during it. */
    whoSpoke(): string | undefined {
      const [name, ...others] = names
      names = new Set()
      return others.length > 0 ? undefined : name || undefined
    },
  }
}

/**
 * The page isn't ours, so its answer can be anything. Names stand in brackets in the transcript, and must not close
 * them.
 */
function namesIn(answer: string): string[] {
  try {
    const names: readonly unknown[] = JSON.parse(answer)
    return names.map(name => firstWords(String(name).replace(/[[\]]/g, ' '), LONGEST_NAME))
  } catch {
    return []
  }
}
