export { addEvent, clearEvents, findEvents, learnersOf, listEvents, registerEventHandlers } from './store.ts'
