import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { WorkspaceStats } from '../../../contract/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { LOGS_DIR, realPathInside } from '../../frame/storage/index.ts'
import { ARTIFACTS_DIR } from './paths.ts'

export const readArtifact = (filePath: string): string => readFileSync(artifactAt(filePath), 'utf8')

export const readPicture = (filePath: string): Uint8Array => readFileSync(artifactAt(filePath))

function artifactAt(filePath: string): string {
  const file = realPathInside(ARTIFACTS_DIR, filePath)
  if (!file || !statSync(file).isFile()) throw new ExplainedError('Artifact not found')
  return file
}

export function getWorkspaceStats(): WorkspaceStats {
  const [artifacts, logs] = [sizesIn(ARTIFACTS_DIR), sizesIn(LOGS_DIR)]
  return {
    artifactCount: artifacts.length,
    artifactBytes: sum(artifacts),
    logCount: logs.length,
    logBytes: sum(logs),
  }
}

const sizesIn = (folder: string) =>
  namesIn(folder).map(name => statSync(join(folder, name), { throwIfNoEntry: false })?.size ?? 0)

const namesIn = (folder: string) => (existsSync(folder) ? readdirSync(folder) : [])

const sum = (sizes: readonly number[]) => sizes.reduce((total, size) => total + size, 0)
