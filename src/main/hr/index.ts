export { registerHrHandlers } from './channels.ts'
export { type CurationRequest, type CurationResult, requestHrCuration } from './curation.ts'
export { announceHrAgent, startHrAgent } from './schedule.ts'
