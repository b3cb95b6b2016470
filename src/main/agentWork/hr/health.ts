/*
 * Compares the faults that the agents' protected files have now with the open findings about them.
 * Each run works out all faults anew, resolves the findings that no longer hold, and files the
 * faults that no open finding tells exactly. The open findings are thus what one run knows of the
 * last, and a run that meets the same faults again files nothing. The agents' learning goes first
 * and can fail without stopping this.
 */
import type { Agent, Finding } from '../../../contract/index.ts'
import { messageOf } from '../../frame/errors/index.ts'
import { DEFAULT_WS_ID } from '../../frame/storage/index.ts'
import { listAgentFiles, listAgents, PROTECTED_FILES, readAgentFile } from '../../records/agents/index.ts'
import { insertFinding, listFindings, resolveFinding } from '../../records/governance/index.ts'
import { runHrLearnPass } from './learning.ts'
import { mayWork } from './rest.ts'

/**
 * Open findings are looked up by these kinds, so those stored under another name would neither be
 * matched nor resolved.
 */
const MISSING = 'hr_file_missing'
const CORRUPT = 'hr_file_corrupt'

/** What is wrong with an agent's files, as a finding says it, and as the log does. */
type Fault = Pick<Finding, 'kind' | 'title' | 'contentMd' | 'contentStructured'> & { readonly log: string }

/** Has agents learn from new mistakes, then sees to it that each has its files. */
export function runHrHealthCheck(): void {
  if (!mayWork('health check')) return
  console.log('[HrAgent] Health check started')
  try {
    runHrLearnPass()
  } catch (error) {
    console.error(`[HrAgent] Learn pass error: ${messageOf(error)}`)
  }
  const faults = listAgents(DEFAULT_WS_ID).flatMap(faultsOf)
  // Taken once, before anything is resolved or filed, so both loops compare with the same state.
  const known = [MISSING, CORRUPT].flatMap(kind => listFindings(DEFAULT_WS_ID, { kind, status: 'open' }))
  for (const finding of known) {
    // This also resolves the findings of an agent that is no longer listed, since no fault names
    // it.
    if (!faults.some(fault => isPartOf(finding, fault))) resolveFinding(finding.id)
  }
  for (const fault of faults) {
    // If Soul.md is missing and then Memory.md too, the finding for Soul.md is still true and
    // stays open, and a second one that names both is filed.
    if (!known.some(finding => isSame(finding, fault))) report(fault)
  }
  console.log('[HrAgent] Health check complete')
}

/**
 * `log` is taken out, as it is for the console and no part of the finding.
 */
function report({ log, ...fault }: Fault): void {
  insertFinding({ ...fault, workspaceId: DEFAULT_WS_ID, producer: 'hr', immutable: false, status: 'open' })
  console.log(`[HrAgent] Filed ${log}`)
}

function faultsOf(agent: Agent): Fault[] {
  const { id: agentId, name } = agent
  const there = listAgentFiles(agentId)
  const missingFiles = PROTECTED_FILES.filter(file => !there.includes(file))
  // The contents are looked at only if no file is missing.
  if (missingFiles.length === 0) return PROTECTED_FILES.flatMap(file => corruption(agent, file))
  const names = missingFiles.join(', ')
  return [
    {
      kind: MISSING,
      title: `Missing files in ${name}'s folder: ${names}`,
      contentStructured: { agentId, agentName: name, missingFiles },
      contentMd: [
        `**Agent:** ${name} (\`${agentId}\`)`,
        '',
        `**Missing files:** ${names}`,
        '',
        "These protected files were not found in the agent's folder. The folder may be corrupted or the scaffold step was skipped.",
      ].join('\n'),
      log: `missing-file finding for agent ${name}: ${names}`,
    },
  ]
}

function corruption({ id: agentId, name }: Agent, filename: string): Fault[] {
  const fault = (title: string, reason: string, more = ''): Fault => ({
    kind: CORRUPT,
    title: `${title}: ${name}/${filename}`,
    contentStructured: { agentId, agentName: name, filename },
    contentMd: [`**Agent:** ${name}`, '', `**File:** \`${filename}\``, '', reason].join('\n'),
    log: `corrupt-file finding for ${name}/${filename}${more}`,
  })
  try {
    // A file of nothing but white space counts as empty, such as one with " \n".
    if (readAgentFile(agentId, filename).trim()) return []
    const reason = 'The file exists but is empty. This may indicate corruption or a failed write.'
    return [fault('Empty or unreadable file', reason)]
  } catch (error) {
    const message = messageOf(error)
    console.warn(`[HrAgent] Could not read ${name}/${filename}: ${message}`)
    // An unreadable file becomes a finding as well, so the check goes on with the other files and
    // agents.
    return [fault('Unreadable file', `The file could not be read: ${message}`, ' (read error)')]
  }
}

/** Whether a finding is still true: the agent has this fault, and perhaps more files with it. */
const isPartOf = (finding: Finding, { kind, contentStructured }: Fault): boolean =>
  finding.kind === kind &&
  finding.contentStructured.agentId === contentStructured.agentId &&
  filesOf(finding).every(file => filesOf({ contentStructured }).includes(file))

/**
 * Given that one holds all files of the other, equal lengths mean the same files.
 */
const isSame = (finding: Finding, fault: Fault): boolean =>
  isPartOf(finding, fault) && filesOf(finding).length === filesOf(fault).length

/**
 * A finding about missing files has a list, one about a corrupt file a single name. As lists, both
 * are compared the same way.
 */
const filesOf = ({ contentStructured: { missingFiles, filename } }: Pick<Finding, 'contentStructured'>) =>
  Array.isArray(missingFiles) ? missingFiles : [filename]
