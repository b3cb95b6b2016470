export { registerPromptHandlers } from './channels.ts'
export { enhance } from './enhancer.ts'
export { routeTask } from './taskRouter.ts'
export { whoseRequest } from './whoseRequest.ts'
