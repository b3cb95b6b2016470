/*
 * Plays what the user and the chief do with the dispatch bar as a series of steps, and checks what
 * the bar shows at the end. Each step takes a bar and returns the next one, so a case is just a
 * list of steps, applied in order from `EMPTY`. No component or real sending is involved;
 * `answered` stands for the whole way of a request.
 */
import { expect, test } from 'vitest'
import {
  afterSending,
  type Bar,
  changedByChief,
  changedByUser,
  EMPTY,
  type Order,
  shownIn,
  whileSending,
} from './order.ts'

type Step = (bar: Bar) => Bar
/**
 * Takes the change first and the bar later, so that a case can list the step before there is a
 * bar.
 */
const user =
  (part: Partial<Order>): Step =>
  bar =>
    changedByUser(bar, part)
const chief =
  (part: Partial<Order>): Step =>
  bar =>
    changedByChief(bar, part)
/**
 * Follows the order in which `DispatchBar` sends: the bar is kept as it was, changed for the time
 * of sending, and settled with the answer. The steps in between act on the changed bar, and one of
 * them can itself be a sending.
 */
const answered =
  (isAccepted: boolean, ...meanwhile: Step[]): Step =>
  bar => {
    const during = whileSending(bar)
    const now = meanwhile.reduce((last, step) => step(last), during)
    // Gets the bar at three moments: now, before sending, and just after it began. The last two
    // allow a comparison that shows what was changed on the way.
    return afterSending(now, bar, during, isAccepted)
  }
/**
 * Here nothing is done between sending and the answer.
 */
const [sent, refused] = [answered(true), answered(false)]

const [mira, otto] = [{ agentId: 'mira' }, { agentId: 'otto' }]
const [picture, plain] = [{ outputType: 'image' }, { outputType: 'text' }] as const
const [lamps, bills, rent] = [{ text: 'Compare lamps' }, { text: 'Sort the bills' }, { text: 'Pay the rent' }]

// Many titles continue the one above (“but”, “unless”, “nor”), so the order of the cases matters
// to the reader. For example, a picture of lamps is sent and the bills are written meanwhile: once
// accepted, the bills remain and the output type is text again.
test.each<[string, Step[], Partial<Order>]>([
  ['the user’s choice holds for the next request', [user(mira), user(lamps), sent], { ...mira, text: '' }],
  ['but a picture is asked for once', [user(picture), user(lamps), sent], plain],
  ['as is its provider', [user(picture), user({ providerId: 'p' }), user(lamps), sent], { providerId: '' }],
  ['and again if it is refused', [user(picture), user(lamps), refused], picture],
  [
    'what is written on the way stays, and is no picture',
    [user(picture), user(lamps), answered(true, user(bills))],
    { ...bills, ...plain },
  ],
  [
    'unless it is meant to be one',
    [user(picture), user(lamps), answered(true, user(picture), user(bills))],
    { ...bills, ...picture },
  ],
  [
    'the chief’s request takes no choice of the user’s',
    [user(mira), chief(bills)],
    { ...bills, agentId: '' },
  ],
  [
    'what the user had begun is back after it',
    [user(mira), user(lamps), chief(otto), chief(bills), sent],
    { ...mira, ...lamps },
  ],
  [
    'also if it is refused',
    [user(mira), user(lamps), chief(otto), chief(bills), refused],
    { ...mira, ...lamps },
  ],
  ['or isn’t sent after all', [user(mira), user(lamps), chief(bills), chief(lamps)], { ...mira, ...lamps }],
  [
    'but not over what the chief writes next',
    [user(lamps), chief(bills), answered(false, chief(rent))],
    rent,
  ],
  ['nor if it is the user’s that is refused', [user(lamps), answered(false, chief(bills))], bills],
  [
    'what the user has sent isn’t back after a request of the chief',
    [user(lamps), answered(true, chief(bills)), sent],
    { text: '' },
  ],
  [
    'nor after one that is refused meanwhile',
    [user(lamps), answered(true, chief(bills), refused)],
    { text: '' },
  ],
  ['unless it was refused', [user(lamps), answered(false, chief(bills)), sent], lamps],
  ['the chief helps with the user’s request', [user(lamps), chief(otto)], { ...lamps, ...otto }],
  ['and its choice ends with that', [user(lamps), chief(otto), sent], { agentId: '', text: '' }],
  ['a refused request can be mended', [chief(bills), refused, chief(otto)], { ...bills, ...otto }],
  ['but leaves the next one nothing', [chief(otto), chief(bills), refused, chief(lamps)], { agentId: '' }],
  ['what the user corrects is theirs', [chief(otto), chief(bills), user(lamps), sent], { ...otto, text: '' }],
])('%s', (_, steps, expected) => {
  // Only the fields that a case names are compared. All cases start from the same `EMPTY`, so a
  // step must return a new bar and leave the given one unchanged.
  expect(shownIn(steps.reduce((bar, step) => step(bar), EMPTY))).toMatchObject(expected)
})
