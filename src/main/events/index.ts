export { registerEventHandlers } from './channels.ts'
export { addEvent, clearEvents, listEvents } from './store.ts'
