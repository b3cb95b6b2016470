import { request } from './members.ts'

export const governance = {
  constitution: request('governance:constitution'),
  createPolicy: request('governance:policy:create'),
  ratifyPolicy: request('governance:policy:ratify'),
  revokePolicy: request('governance:policy:revoke'),
  amendPolicy: request('governance:policy:amend'),
  listPolicies: request('governance:policy:list'),
  getPolicy: request('governance:policy:get'),
  policyAudit: request('governance:policy:audit'),
  renderPolicy: request('governance:policy:render'),
  checkDispatch: request('governance:dispatch:check'),
  listFindings: request('governance:findings:list'),
  listAnomalyFindings: request('governance:findings:anomalies'),
  acknowledgeFinding: request('governance:findings:acknowledge'),
  resolveFinding: request('governance:findings:resolve'),
  listCuClassGrants: request('governance:cuGrants:list'),
  revokeCuClassGrant: request('governance:cuGrants:revoke'),
  listTrustPatterns: request('governance:trust:patterns'),
  listTrustEvidenceForAgent: request('governance:trust:evidenceForAgent'),
  getTrustPattern: request('governance:trust:pattern'),
  recordDeclinedPromotion: request('governance:trust:declinePromotion'),
  computerUse: {
    getEnabled: request('governance:computerUse:getEnabled'),
    setEnabled: request('governance:computerUse:setEnabled'),
    openPermissionSettings: request('governance:computerUse:openPermissionSettings'),
  },
}
