import { packedReport, request, subscription } from './members.ts'

export const providers = {
  add: request('provider:add'),
  remove: request('provider:remove'),
  list: request('provider:list'),
  listRemoved: request('provider:listRemoved'),
  update: request('provider:update'),
  setKey: request('provider:setKey'),
  hasKey: request('provider:hasKey'),
  test: request('provider:test'),
  listModels: request('provider:listModels'),
  setDefaultModel: request('providers:setDefaultModel'),
  reorder: request('provider:reorder'),
  consentResponse: packedReport('provider:consentResponse', 'approved'),
  onConsentRequired: subscription('provider:consentRequired'),
}

export const dashboard = {
  getUsage: request('dashboard:getUsage'),
}

export const webSearch = {
  status: request('websearch:status'),
  setKey: request('websearch:setKey'),
  select: request('websearch:select'),
  clearKey: request('websearch:clearKey'),
}
