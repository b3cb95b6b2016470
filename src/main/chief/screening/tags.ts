export const ACTION_TAG = 'capability_action'

/** Tags with which models pretend to call tools that this system doesn't have. */
export const FABRICATED_TAGS = [
  'tool_call',
  'tool_response',
  'function_call',
  'function_calls',
  'function_response',
  'tool_use',
  'tool_result',
  'invoke',
  'antml:invoke',
  'parameter',
  'computer_use_task',
  'skill_search',
  'in_app_action',
] as const

/** All that stands for a call, and so is never shown. */
export const CALL_TAGS: readonly string[] = [ACTION_TAG, ...FABRICATED_TAGS]

/** Where a tag's name ends, so that none is taken for a longer one. */
export const NAME_END = '(?![\\w:.-])'
