export { registerHrHandlers } from './channels.ts'
export { type CurationRequest, type CurationResult, requestHrCuration } from './curation.ts'
export { isPaused, requireUnpaused } from './rest.ts'
export { startHrAgent } from './schedule.ts'
