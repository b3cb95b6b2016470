export { getAutoUpdateEnabled, setAutoUpdateEnabled } from './autoUpdate.ts'
export { registerSettingsHandlers } from './channels.ts'
export {
  getComputerUseEnabled,
  getCuIterationCap,
  getCuModelId,
  setComputerUseEnabled,
  setCuIterationCap,
  setCuModelId,
} from './computerUse.ts'
export {
  getControlConfig,
  getMeetingConfig,
  getSearchConfig,
  type SearchConfig,
  setControlConfig,
  setMeetingConfig,
  setSearchConfig,
} from './records.ts'
export {
  type ChiefSettings,
  getChiefConfig,
  getHrConfig,
  getMemoryManagerConfig,
  type HrSettings,
  saveChiefConfig,
  saveHrConfig,
  saveMemoryManagerConfig,
} from './systemAgents.ts'
export { getVoiceConfig, setVoiceConfig } from './voice.ts'
