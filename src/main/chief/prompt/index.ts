export { getAwarenessFeed } from './awareness.ts'
export { historyForModel } from './history.ts'
export { buildChiefSystemPrompt } from './systemPrompt.ts'
