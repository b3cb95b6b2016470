export { DEFAULT_WS_ID } from '../../../contract/workspace.ts'
export { installMainConsoleTee, printAndLog } from './consoleTee.ts'
export { DatabaseFailure } from './databaseFailure.ts'
export { db, storageFailure } from './db.ts'
export { isDiskFull } from './diskFull.ts'
export { firstBytes } from './firstBytes.ts'
export { normalizeLineEndings, oneLine } from './lineEnds.ts'
export { appLogPath, LOGS_DIR, logToDisk } from './log.ts'
export { patiently, withPatience } from './patiently.ts'
export { isPlainName } from './plainName.ts'
export {
  activeRoot,
  DEFAULT_ROOT,
  isVacant,
  normalizeWorkspaceRoot,
  POINTER_FILE,
  REGISTRY_FILE,
  readPointer,
} from './pointer.ts'
export { getAppPref, setAppPref } from './prefs.ts'
export { holdsProgram, isInProgram } from './program.ts'
export { isInside, realPath, realPathInside } from './realPathInside.ts'
export { createFile, replaceFile } from './replaceFile.ts'
export * from './root.ts'
export { addColumns } from './schema/columns.ts'
export { runMigrations } from './schema/index.ts'
export { listSessionLogs, readSessionLog, sessionLog } from './sessionLogs.ts'
export { type Database, openDatabase, type SqlValue } from './sqlite.ts'
export { followWorkspace } from './storedPaths.ts'
export { type Column, flag, json, nullableFlag, soundJson, type Table, table, value } from './table.ts'
export { isWriteWaiting, writeWaiting, writeWhenRoom } from './whenRoom.ts'
export {
  getWorkspace,
  getWorkspaceConfig,
  initWorkspace,
  updateWorkspaceConfig,
} from './workspace.ts'
