import { handle, handleOk, handleOr } from '../messages/index.ts'
import { getAppPref, setAppPref } from '../storage/index.ts'
import { getMemoryManagerConfig, saveMemoryManagerConfig } from './systemAgents.ts'

export function registerSettingsHandlers(): void {
  handle('prefs:getAppPref', getAppPref)
  handle('prefs:setAppPref', setAppPref)
  handleOr('memoryManager:getConfig', () => null, getMemoryManagerConfig)
  handleOk('memoryManager:saveConfig', saveMemoryManagerConfig)
}
