export { registerWorkspaceHandlers } from './channels.ts'
export { ensureCurrentRegistered } from './current.ts'
export { findByRoot, loadRegistry, REGISTRY_FILE, registerWorkspace } from './registry.ts'
export { registerWorkspaceRegistryHandlers } from './registryChannels.ts'
