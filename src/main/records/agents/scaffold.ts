import { existsSync } from 'node:fs'
import { dirname } from 'node:path'
import { createFile, makeFolder } from '../../frame/storage/index.ts'
import { agentFilePath } from './folder.ts'
import { GLOBAL_MEMORY_PATH } from './globalMemory.ts'
import { FILE_TEMPLATES, GLOBAL_MEMORY_TEMPLATE, USER_FILE, userTemplate } from './templates.ts'
import { markVaultDirty } from './vaultFlag.ts'

/** Adds the files that are missing and changes none that exists. */
export function scaffoldAgentFolder(agentId: string, agentName = agentId): void {
  for (const [filename, template] of FILE_TEMPLATES) {
    addFile(agentFilePath(agentId, filename), template(agentName))
  }
  addFile(GLOBAL_MEMORY_PATH, GLOBAL_MEMORY_TEMPLATE)
  markVaultDirty()
}

export function scaffoldChiefFiles(agentId: string, agentName: string): void {
  addFile(agentFilePath(agentId, USER_FILE), userTemplate(agentName))
  markVaultDirty()
}

function addFile(path: string, text: string): void {
  makeFolder(dirname(path))
  if (!existsSync(path)) createFile(path, text)
}
