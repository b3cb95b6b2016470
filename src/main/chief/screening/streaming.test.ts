/*
 * Cuts replies at every character and checks that neither the growing text nor a stream ending
 * there reveals part of a call. The word "hidden" marks what must stay unseen. A second table
 * checks the same goal for the finished reply, which, unlike the stream, goes on after a completed
 * call.
 */
import { expect, test } from 'vitest'
import { sanitizeForDisplay } from './display.ts'
import { screenReply } from './reply.ts'
import { shownSoFar } from './streaming.ts'
import { CALL_TAGS } from './tags.ts'

/**
 * The ">" inside the JSON must not be taken for the end of a tag.
 */
const action = '<capability_action>\n{"id":"hidden","params":{"text":"a > b"}}\n</capability_action>'

/** What the user may have read once the whole reply is there. */
const REPLIES: readonly (readonly [reply: string, shown: string])[] = [
  ['Hello there.', 'Hello there.'],
  [`Sure. ${action} hidden`, 'Sure. '],
  ['Yes <tool_call>{"name":"hidden"}</tool_call> hidden', 'Yes '],
  ['Yes <FUNCTION_CALLS>\n<invoke name="hidden"><parameter name="x">hidden', 'Yes '],
  ['So </invoke> hidden', 'So '],
  ['My plan: <plan>[{"step":"hidden"}]</plan>', 'My plan: '],
  [
    'Use <b>bold</b> words, <https://a.example> and a <tool_calls> tag.',
    'Use bold words, <https://a.example> and a  tag.',
  ],
  ['If 3 < 4 and a <b then 5 > 2, I <3 it. x<y', 'If 3 < 4 and a  2, I <3 it. x<y'],
  ['Cut off <capability_act', 'Cut off '],
  ['Cut off </inv', 'Cut off '],
  ['Cut off <', 'Cut off '],
]

test.each(REPLIES)('at no cut of a stream a part of a call or a tag is seen: %j', (reply, expected) => {
  let seen = ''
  for (let end = 0; end <= reply.length; end++) {
    const shown = shownSoFar(reply.slice(0, end))
    if (shown.length > seen.length) {
      // What has been shown can't be taken back, so longer text has to begin with all that was
      // seen before.
      expect(shown.startsWith(seen)).toBe(true)
      seen = shown
    }
    expect(seen).not.toMatch(/hidden|<\/?[a-z_]*$|<\/?[a-z_]+>/i)
    // The stream may also end here.
    const last = shownSoFar(reply.slice(0, end), true)
    expect(last).not.toMatch(/hidden/)
    const fragment = /(?:^|\s)<\/?([\w:]*)$/.exec(last)?.[1]?.toLowerCase()
    // A lone "<" gives an empty fragment, with which every tag begins, so it fails too. Without a
    // match the fragment is undefined and the list stays empty.
    expect(CALL_TAGS.filter(tag => fragment !== undefined && tag.startsWith(fragment))).toEqual([])
  }
  expect(shownSoFar(reply, true)).toBe(expected)
})

// A call that is cut off takes the rest of the reply with it, and the blank before it.
test.each([
  [`Sure. ${action} And more.`, 'Sure.  And more.'],
  ['Sure. <capability_action>{"id":"task.crea', 'Sure.'],
  ['Sure. <tool_call>{"name":"x","arg', 'Sure.'],
  ['Sure. <invoke name="x', 'Sure.'],
  ['Sure. <capability_act', 'Sure.'],
  ['Done. <tool_call>{"a":1}</tool_call>\n\n\n\nReally.', 'Done.\n\nReally.'],
])('what is kept of a reply has no call in it either: %j', (reply, kept) => {
  expect(sanitizeForDisplay(screenReply(reply).text)).toBe(kept)
})
