import { request } from './members.ts'

export const memory = {
  set: request('memory:set'),
  get: request('memory:get'),
  list: request('memory:list'),
  delete: request('memory:delete'),
  getContext: request('memory:getContext'),
}

export const memoryVault = {
  listVault: request('memory:listVault'),
  readNote: request('memory:readNote'),
  deleteNote: request('memory:deleteNote'),
  recall: request('memory:recall'),
  getStats: request('memory:getStats'),
  writeManual: request('memory:writeManual'),
  writeRevision: request('memory:writeRevision'),
  openFolder: request('memory:openFolder'),
}

export const memoryManager = {
  getConfig: request('memoryManager:getConfig'),
  saveConfig: request('memoryManager:saveConfig'),
}
