export { runSkillAcquisition } from './acquisition.ts'
export { registerSkillHandlers } from './channels.ts'
export { listInstalledSkills } from './installed.ts'
export { buildSkillPromptLayers } from './promptLayers.ts'
