import { request, standing } from './members.ts'

export const computerUse = {
  availableModels: request('cu:availableModels'),
  getModel: request('cu:getModel'),
  setModel: request('cu:setModel'),
  start: request('cu:start'),
  stop: request('cu:stop'),
  resume: request('cu:resume'),
  steer: request('cu:steer'),
  diagApprovalFocus: request('cu:diagApprovalFocus'),
  onTaskStarted: standing('cu:taskStarted'),
  onIteration: standing('cu:iteration'),
  onActionPending: standing('cu:actionPending'),
  onTaskPaused: standing('cu:taskPaused'),
  onTaskResumed: standing('cu:taskResumed'),
  onCapReached: standing('cu:capReached'),
  onProgress: standing('cu:progress'),
  onTaskEnded: standing('cu:taskEnded'),
  getCap: request('cu:getCap'),
  setCap: request('cu:setCap'),
}
