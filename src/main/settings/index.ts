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
export { getPauseState, registerPauseHandlers } from './pause.ts'
export {
  getControlConfig,
  getMeetingConfig,
  getSearchConfig,
  setControlConfig,
  setMeetingConfig,
  setSearchConfig,
} from './records.ts'
export {
  getChiefConfig,
  getHrConfig,
  getMemoryManagerConfig,
  saveChiefConfig,
  saveHrConfig,
  saveMemoryManagerConfig,
} from './systemAgents.ts'
export { getVoiceConfig, setVoiceConfig } from './voice.ts'
