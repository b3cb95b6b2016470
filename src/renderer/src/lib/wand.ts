import { createSwitch } from './value.ts'

/** Whether the dispatch bar offers to write a request out in full. */
export const wandShown = createSwitch('tavik:wandEnabled')
