export { registerOnboardingIpc } from './channels.ts'
