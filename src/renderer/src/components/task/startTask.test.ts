/*
 * Checks that the search tool given to a model follows from what the agent may use at the time of
 * dispatch, not from the tools in the task's own meta.
 */
import { expect, test, vi } from 'vitest'
import { WEB_SEARCH } from '../../../../contract/ai.ts'
import type { Task } from '../../../../contract/index.ts'
import { dispatchTask } from './startTask.ts'

test.each([
  ['no longer', [], undefined],
  ['may', ['web_search'], [WEB_SEARCH]],
])(
  'a task that is tried again searches the web only if its agent %s may',
  async (_case, allowedTools, tools) => {
    const dispatch = vi.fn(async () => ({ success: true, result: '' }))
    vi.stubGlobal('tavik', {
      agents: { get: async () => ({ aiPermissions: { allowedTools } }) },
      ai: { dispatch },
      tasks: { get: async () => null },
    })
    // Names the tool in both cases, so the first case fails if tools were ever read from here.
    const meta = { tools: [WEB_SEARCH] } as object
    await dispatchTask({ id: 'a', agentId: 'mira', text: 'Find lamps', projectId: null, meta } as Task)
    expect(dispatch).toHaveBeenCalledWith('a', 'mira', 'Find lamps', '', '', tools, null)
  },
)
