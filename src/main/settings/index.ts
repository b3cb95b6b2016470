export { registerSettingsHandlers } from './channels.ts'
export {
  getControlConfig,
  getMeetingConfig,
  getSearchConfig,
  setControlConfig,
  setMeetingConfig,
  setSearchConfig,
} from './records.ts'
export {
  getAutoUpdateEnabled,
  getComputerUseEnabled,
  getCuIterationCap,
  getCuModelId,
  getPauseState,
  isMemoryManagerPaused,
  registerPauseHandlers,
  setAutoUpdateEnabled,
  setComputerUseEnabled,
  setCuIterationCap,
  setCuModelId,
} from './switches.ts'
export {
  getChiefConfig,
  getHrConfig,
  getMemoryManagerConfig,
  saveChiefConfig,
  saveHrConfig,
  saveMemoryManagerConfig,
} from './systemAgents.ts'
export { getVoiceConfig, setVoiceConfig } from './voice.ts'
