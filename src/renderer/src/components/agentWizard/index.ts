export { AgentWizard, type AgentWizardProps } from './AgentWizard.tsx'
