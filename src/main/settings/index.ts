export { registerSettingsHandlers } from './channels.ts'
export {
  getControlConfig,
  getMeetingConfig,
  getOverlayPrefs,
  getSearchConfig,
  setControlConfig,
  setMeetingConfig,
  setOverlayPrefs,
  setSearchConfig,
} from './records.ts'
export {
  getAutoUpdateEnabled,
  getComputerUseEnabled,
  getCuIterationCap,
  getCuModelId,
  getPauseState,
  isMemoryManagerPaused,
  onSwitched,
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
