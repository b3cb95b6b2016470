export { registerPromptHandlers } from './channels.ts'
export { enhance } from './enhancer.ts'
export { type ConnectedPlatform, routeTask } from './taskRouter.ts'
