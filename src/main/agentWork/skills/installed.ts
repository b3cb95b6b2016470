import { createHash, randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join, resolve, sep } from 'node:path'
import type { InstalledSkill, SkillAudit, SkillDetail } from '../../../contract/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import {
  DEFAULT_WS_ID,
  db,
  isPlainName,
  json,
  patiently,
  replaceFile,
  table,
  value,
} from '../../frame/storage/index.ts'
import { approvalsChanged } from '../../records/approvals/index.ts'
import { insertTrustEvidence } from '../../records/trust/index.ts'
import { AGENT_SELF_DIR, makeVaultDir } from '../memory/index.ts'

const installed = table<InstalledSkill>('installed_skills', {
  id: value(),
  agentId: value(),
  skillId: value(),
  sourceName: value(),
  skillSource: value(),
  slug: value(),
  hash: value(),
  installDir: value(),
  auditSnapshot: json('audit_snapshot_json', []),
  installedAt: value(),
  pinnedCommit: value(),
  catalogHashComparison: {
    read: stored => String(stored ?? 'unavailable:pre-provenance-install'),
    write: given => given,
  },
})

/** The skills of one agent or of all, the newest first. */
export const listInstalledSkills = (agentId?: string): InstalledSkill[] =>
  installed.where({ agentId: agentId || undefined }, 'ORDER BY installed_at DESC, rowid DESC').map(here)

/** The `id` of each of an agent's skills, in the same order. */
export const installedIds = (agentId: string): string[] =>
  db
    .all<Pick<InstalledSkill, 'id'>>(
      'SELECT id FROM installed_skills WHERE agent_id = ? ORDER BY installed_at DESC, rowid DESC',
      [agentId],
    )
    .map(({ id }) => id)

export function installedSkill(id: string): InstalledSkill | null {
  const skill = installed.get(id)
  return skill && here(skill)
}

function getInstalledSkill(agentId: string, skillId: string): InstalledSkill | null {
  const [skill] = installed.where({ agentId, skillId })
  return skill ? here(skill) : null
}

/** A stored skill with its present folder, since the workspace may have moved. */
const here = (skill: InstalledSkill): InstalledSkill => ({
  ...skill,
  installDir: skillInstallDir(skill.agentId, skill.sourceName, skill.skillId),
})

const ESCAPES = 'Path escapes the skill folder.'
const MARKER = 'SKILL.md'
const MANIFEST = 'manifest.json'

const inPlainLetters = (name: string): string => name.replace(/[^\w.-]/g, '_')

/**
 * A name for a skill's folder. If plain letters can't spell it, a part of its hash is added, or 手紙 and 請求 would share
 * one folder.
 */
function ownName(name: string): string {
  const plain = inPlainLetters(name)
  return plain === name ? name : `${plain}-${createHash('sha256').update(name).digest('hex').slice(0, 6)}`
}

export function skillInstallDir(agentId: string, sourceName: string, skillId: string): string {
  const dirWith = (nameOf: (name: string) => string) => {
    const pieces = skillId.split('/').map(nameOf)
    const slug = pieces.pop() ?? ''
    const names = [agentId, 'skills', inPlainLetters(sourceName), pieces.join('_') || 'unknown', slug]
    // Each part has to be a plain name. Otherwise this could be a folder above that of a single skill, and others would
    // be removed with it.
    if (!names.every(isPlainName)) throw new ExplainedError(ESCAPES)
    return join(AGENT_SELF_DIR, ...names)
  }
  const [dir, former] = [dirWith(ownName), dirWith(inPlainLetters)]
  return dir !== former && !existsSync(dir) && holds(former, skillId) ? former : dir
}

/**
 * Whether a folder has this skill. In earlier versions, two skills whose names differ only in other letters could share
 * one.
 */
function holds(dir: string, skillId: string): boolean {
  const manifest = join(dir, MANIFEST)
  return (
    existsSync(manifest) && readFileSync(manifest, 'utf8').includes(`"skillId": ${JSON.stringify(skillId)},`)
  )
}

/**
 * Gives a skill to an agent, in place of an earlier one with the same id. If this is interrupted, prompts have either
 * the old guidance or the new one.
 */
export function installSkill(
  agentId: string,
  sourceName: string,
  detail: SkillDetail,
  auditSnapshot: readonly SkillAudit[],
): InstalledSkill {
  const { id: skillId, slug, source, files, hash, pinnedCommit, catalogHashComparison } = detail
  const installDir = skillInstallDir(agentId, sourceName, skillId)
  const inside = files.map(({ path, contents }) => ({ path: resolve(installDir, path), contents }))
  if (!inside.every(({ path }) => path.startsWith(installDir + sep))) throw new ExplainedError(ESCAPES)

  makeVaultDir({ type: 'agent-self', agentId })
  const marker = join(installDir, MARKER)
  for (const { path, contents } of inside) {
    mkdirSync(dirname(path), { recursive: true })
    if (path !== marker) writeFileSync(path, contents)
  }
  const skill: InstalledSkill = {
    id: randomUUID(),
    agentId,
    skillId,
    sourceName,
    skillSource: source,
    slug,
    hash,
    installDir,
    auditSnapshot,
    installedAt: new Date().toISOString(),
    pinnedCommit,
    catalogHashComparison,
  }
  const manifest = { ...skill, fetchedVia: detail.fetchedVia, files: files.map(({ path }) => path) }
  writeFileSync(join(installDir, MANIFEST), JSON.stringify(manifest, null, 2))
  // The skill's own file is written last. On a system where "skill.md" is the same name, another file could otherwise
  // replace it.
  for (const { path, contents } of inside) if (path === marker) replaceFile(path, contents)

  db.transaction(() => {
    db.run('DELETE FROM installed_skills WHERE agent_id = ? AND skill_id = ?', [agentId, skillId])
    installed.insert(skill)
    insertTrustEvidence({
      workspaceId: DEFAULT_WS_ID,
      actionCategory: 'skill-install',
      agentId,
      decision: 'approved',
      context: {
        skillId,
        sourceName,
        hash,
        files: files.length,
        auditProviders: auditSnapshot.map(({ provider, status }) => `${provider}:${status}`),
      },
    })
  })
  console.log(
    `[Skills] installed ${skillId} for agent ${agentId} at ${installDir} (${files.length} files, sha256=${hash.slice(0, 12)}…)`,
  )
  approvalsChanged()
  return skill
}

export function uninstallSkill(
  agentId: string,
  skillId: string,
): { removed: true; dir: string } | { removed: false } {
  const skill = getInstalledSkill(agentId, skillId)
  if (!skill) return { removed: false }
  const { id, installDir: dir } = skill
  patiently(() => rmSync(dir, { recursive: true, force: true, maxRetries: 3 }))
  db.transaction(() => {
    installed.remove(id)
    insertTrustEvidence({
      workspaceId: DEFAULT_WS_ID,
      actionCategory: 'skill-uninstall',
      agentId,
      decision: 'approved',
      context: { skillId, dir },
    })
  })
  console.log(`[Skills] uninstalled ${skillId} for agent ${agentId} — removed ${dir}`)
  approvalsChanged()
  return { removed: true, dir }
}

export function readInstalledSkillFile(agentId: string, skillId: string, relPath: string): string {
  const skill = getInstalledSkill(agentId, skillId)
  if (!skill) throw new ExplainedError('Skill not installed.')
  const path = resolve(skill.installDir, relPath)
  if (!path.startsWith(skill.installDir + sep)) throw new ExplainedError(ESCAPES)
  return readFileSync(path, 'utf8')
}
