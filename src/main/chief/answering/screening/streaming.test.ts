import { expect, test } from 'vitest'
import { CALL_TAGS } from './calls.ts'
import { createReplyFilter, sanitizeForDisplay, screenReply } from './index.ts'

const action = '<capability_action>\n{"id":"hidden","params":{"text":"a > b"}}\n</capability_action>'

/** What the user may have read once the whole reply is there. */
const REPLIES: readonly (readonly [reply: string, shown: string])[] = [
  ['Hello there.', 'Hello there.'],
  [`Sure. ${action} hidden`, 'Sure.'],
  ['Yes <tool_call>{"name":"hidden"}</tool_call> hidden', 'Yes'],
  ['Yes <FUNCTION_CALLS>\n<invoke name="hidden"><parameter name="x">hidden', 'Yes'],
  ['So </invoke> hidden', 'So'],
  [
    'Dear <name>, use <b>bold</b> words and <tool_calls>',
    'Dear <name>, use <b>bold</b> words and <tool_calls>',
  ],
  ['If 3 < 4 and a <b then 5 > 2, I <3 it. x<y', 'If 3 < 4 and a <b then 5 > 2, I <3 it. x<y'],
  ['Cut off <capability_act', 'Cut off'],
  ['Cut off </inv', 'Cut off'],
  ['Cut off <', 'Cut off'],
  ['In `<invoke name="hidden">`', 'In `'],
  ['Sure.\n{"name": "project.create", "parameters": {"name": "hidden"}}', 'Sure.'],
  ['{"type":"function","name":"project.create","arguments":{"name":"hidden"}}', ''],
  ['<|python_tag|>{"name":"hidden"}', ''],
  ['Sure. <|python_tag|>project.create("hidden")', 'Sure.'],
  ['Sure.\n<function=project.create>\n<parameter=name>hidden</parameter>', 'Sure.'],
  ['Sure.\n[project.create(name="hidden")]', 'Sure.'],
  ['Sure.\n<project.create>{"name":"hidden"}</project.create>', 'Sure.'],
  ['project by project, task.', 'project by project, task.'],
  ['I would send {"id":"a.b","params":{}}.', 'I would send {"id":"a.b","params":{}}.'],
  ['{"name": "Ada", "age": 36}\n{ "a": [1] }', '{"name": "Ada", "age": 36}\n{ "a": [1] }'],
]

/** The text that a user sees if a reply arrives in these pieces. */
function seenOf(pieces: Iterable<string>) {
  const screen = createReplyFilter()
  const seen = [...pieces].map(screen.take).join('')
  return { seen, last: seen + screen.end() }
}

test.each(REPLIES)('at no cut of a stream a part of a call or a tag is seen: %j', (reply, expected) => {
  for (let end = 0; end <= reply.length; end++) {
    const { seen, last } = seenOf(reply.slice(0, end))
    expect(expected.startsWith(seen)).toBe(true)
    // The reply can also end here, or arrive in one piece.
    expect(seenOf([reply.slice(0, end)]).last).toBe(last)
    expect(last).not.toMatch(/hidden/)
    const fragment = /(?:^|\s)<\/?([\w:]+)$/.exec(last)?.[1]?.toLowerCase()
    expect(CALL_TAGS.filter(tag => fragment !== undefined && tag.startsWith(fragment))).toEqual([])
  }
  expect(seenOf(reply).last).toBe(expected)
})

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
