export { getAwarenessFeed } from './awareness.ts'
export { describe } from './capabilities.ts'
export { historyForModel } from './history.ts'
export { buildChiefSystemPrompt } from './systemPrompt.ts'
