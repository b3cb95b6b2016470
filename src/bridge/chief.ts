import { acknowledged, latest, request, subscription } from './members.ts'

export const chief = {
  getConfig: request('chief:getConfig'),
  saveConfig: request('chief:saveConfig'),
  newSession: request('chief:newSession'),
  getMostRecentSession: request('chief:getMostRecentSession'),
  chat: request('chief:chat'),
  stopTurn: request('chief:stopTurn'),
  getTurn: request('chief:getTurn'),
  listSessions: request('chief:listSessions'),
  renameSession: request('chief:renameSession'),
  deleteSession: request('chief:deleteSession'),
  getHistoryBefore: request('chief:getHistoryBefore'),
  onCuResult: latest('chief:cuResult'),
  onDelta: subscription('chief:delta'),
  onProse: subscription('chief:prose'),
  onUserTurn: subscription('chief:userTurn'),
  onActivity: subscription('chief:activity'),
  renameNotice: request('chief:renameNotice'),
  getHistory: request('chief:getHistory'),
  getAwareness: request('chief:getAwareness'),
  proposePolicy: request('chief:proposePolicy'),
  declineProposal: request('chief:declineProposal'),
  onNavigateTo: acknowledged('chief:navigateTo'),
  approveCapability: request('chief:approveCapability'),
  declineCapability: request('chief:declineCapability'),
  getInAppControlEnabled: request('chief:getInAppControlEnabled'),
  setInAppControlEnabled: request('chief:setInAppControlEnabled'),
}

export const ui = {
  onStateChanged: acknowledged('ui:stateChanged'),
}
