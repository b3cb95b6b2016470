export { registerCockpitHandlers } from './window.ts'
