import { readFileSync, rmSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { OnboardingProgress } from '../../../contract/index.ts'
import { activeRoot, replaceFile } from '../../frame/storage/index.ts'

/** This file lies beside the workspaces, since the wizard may end in another one than it began in. */
const PROGRESS_FILE = join(homedir(), '.duvevov-onboarding.json')

type Steps = Pick<OnboardingProgress, 'activeNode' | 'completedNodes'>

export function readProgress(): OnboardingProgress | null {
  try {
    const progress = JSON.parse(readFileSync(PROGRESS_FILE, 'utf8'))
    return areSteps(progress) ? (progress as OnboardingProgress) : null
  } catch {
    return null
  }
}

export function saveProgress({ activeNode, completedNodes }: Steps): OnboardingProgress {
  const progress = {
    activeNode,
    completedNodes,
    workspaceRoot: activeRoot(),
    updatedAt: new Date().toISOString(),
  }
  replaceFile(PROGRESS_FILE, JSON.stringify(progress, null, 2))
  return progress
}

/** Deletes the wizard's progress. If that fails it does no harm, since a completed wizard doesn't read it. */
export function deleteProgress(): void {
  try {
    rmSync(PROGRESS_FILE, { force: true })
  } catch {}
}

function areSteps(value: Partial<Steps> | null | undefined): boolean {
  const isText = (name: unknown) => typeof name === 'string'
  return (
    isText(value?.activeNode) && Array.isArray(value?.completedNodes) && value.completedNodes.every(isText)
  )
}
