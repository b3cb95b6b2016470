export { registerBackupHandlers } from './channels.ts'
export { createSafetyBackup, type OnProgress } from './create.ts'
export { type FoundBackup, latestBackup } from './latest.ts'
export { clearDraft, removeUnfinished, writeDraft } from './unfinished.ts'
