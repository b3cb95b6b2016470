export { registerHrHandlers } from './channels.ts'
export { type CurationRequest, requestHrCuration } from './curation.ts'
export { isPaused, requireUnpaused } from './rest.ts'
export { startHrAgent } from './schedule.ts'
