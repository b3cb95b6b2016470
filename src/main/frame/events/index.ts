export { addEvent, clearEvents, listEvents, registerEventHandlers } from './store.ts'
