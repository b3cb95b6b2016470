import { request } from './members.ts'

export const hr = {
  getConfig: request('hr:getConfig'),
  saveConfig: request('hr:saveConfig'),
  forceHealthCheck: request('hr:forceHealthCheck'),
  forceReport: request('hr:forceReport'),
  listHealthFindings: request('hr:listHealthFindings'),
  listReports: request('hr:listReports'),
  listProposals: request('hr:listProposals'),
  proposeProvision: request('hr:proposeProvision'),
  executeProvision: request('hr:executeProvision'),
}
