export { addEvent, clearEvents, learnersOf, listEvents, registerEventHandlers } from './store.ts'
