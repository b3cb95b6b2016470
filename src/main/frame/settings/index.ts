export { registerSettingsHandlers } from './channels.ts'
export {
  getCockpitPlace,
  getControlConfig,
  getMeetingConfig,
  getOverlayPrefs,
  getSearchConfig,
  getSpeakerMarks,
  setCockpitPlace,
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
  isComputerUseRefused,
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
