export { AgentFilesPanel, type AgentFilesPanelProps } from './AgentFilesPanel.tsx'
