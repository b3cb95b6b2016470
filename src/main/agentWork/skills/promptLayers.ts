import { readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { InstalledSkill } from '../../../contract/index.ts'
import { GRADUATION } from '../../../contract/skills.ts'
import { oneLine } from '../../frame/storage/index.ts'
import { fold, isMentioned, isTelling, wordsOf } from '../../frame/text/index.ts'
import { installedIds, installedSkill } from './installed.ts'
import { BETWEEN_TOPICS, parseFrontmatter, type SkillText } from './skillText.ts'

/** What an agent's skills add to its system prompt for a task. */
export interface SkillPromptLayers {
  /** Names all skills of the agent. */
  readonly alwaysLayer: string
  /** The guidance of the skills that fit the task. */
  readonly injectedBodies: string
  readonly matchedSlugs: readonly string[]
  readonly installedCount: number
}

const INSTALLED = `## Installed skills
This agent has the following installed skills. When a task relates to one, its full guidance is provided under "Active skill guidance" and MUST be followed.`

/**
 * What an agent's skills add to its prompt. The files are read for each task, so a change in one counts from the next
 * task on. `share` is the part of the fitting guidance for which a model has room: what has the most words in common with
 * the task, in its name and then in its description, but at least one skill's.
 */
export function buildSkillPromptLayers(agentId: string, taskText: string, share = 1): SkillPromptLayers {
  const ids = installedIds(agentId)
  if (ids.length === 0) return { alwaysLayer: '', injectedBodies: '', matchedSlugs: [], installedCount: 0 }

  const task = fold(taskText)
  const lines: string[] = []
  const fitting: { slug: string; title: string; body: string; common: number; told: number }[] = []
  for (const id of ids) {
    const guidance = readGuidance(id)
    if (guidance === null) continue
    const { slug, title, description, body, line, installDir } = guidance
    lines.push(line)
    const topics = guidance.topics.filter(topic => isOn(topic, task))
    if (topics.length === 0) continue
    const common = topics.reduce((count, { text }) => count + wordsOf(text).length, 0)
    fitting.push({
      slug,
      title,
      body: `### Skill guidance: ${title}\n${body}${supportingFiles(installDir)}`,
      common,
      told: tellingWords(fold(description)).filter(word => isMentioned(word, task)).length,
    })
  }
  const best = new Set(
    fitting
      .toSorted((a, b) => b.common - a.common || b.told - a.told)
      .slice(0, Math.max(1, Math.ceil(fitting.length * share))),
  )
  const missing = fitting.filter(skill => !best.has(skill)).map(({ title }) => title)
  const bodies = fitting.filter(skill => best.has(skill)).map(({ body }) => body)
  if (missing.length > 0) bodies.push(`There was no room for the guidance of: ${missing.join(', ')}.`)
  const matchedSlugs = fitting.map(({ slug }) => slug)

  const alwaysLayer = [INSTALLED, ...lines].join('\n')
  const injectedBodies = bodies.length > 0 ? `## Active skill guidance\n${bodies.join('\n\n')}` : ''
  console.log(
    `[Skills] prompt layers for agent ${agentId.slice(0, 8)}: ${ids.length} skill(s), always-layer ≈${tokensOf(alwaysLayer)} tokens; matched=[${matchedSlugs.join(', ') || 'none'}] → ${injectedBodies ? `body injected ≈${tokensOf(injectedBodies)} tokens` : 'NO body loaded'}`,
  )
  return { alwaysLayer, injectedBodies, matchedSlugs, installedCount: ids.length }
}

interface Topic {
  readonly text: string
  readonly name: string
  /** The name, with a blank where a star stands for the rest of a word: "*honig*" is in "Lindenhonigs". */
  readonly alone: string
}

function asTopic(text: string): Topic {
  const [, before, name = '', after] = /^(\*?)(.*?)(\*?)$/.exec(fold(text)) ?? []
  return { text, name, alone: `${before && ' '}${name}${after && ' '}` }
}

/** Whether a folded task mentions this. */
const isOn = ({ name, alone }: Topic, task: string): boolean =>
  isMentioned(name, name === alone ? task : task.replaceAll(name, alone))

const tokensOf = (text: string) => Math.round(text.length / 4)

/**
 * The words by which a task can mean a skill. Short words are left out, unless the name has no others, such as "pdf".
 */
function tellingWords(name: string): readonly string[] {
  const words = wordsOf(name)
  const long = words.filter(isTelling)
  return long.length > 0 ? long : words
}

const topicsIn = ({ sourceName, slug }: InstalledSkill, { name, subject }: SkillText): readonly string[] =>
  sourceName === GRADUATION && subject
    ? subject.split(BETWEEN_TOPICS)
    : tellingWords(fold(`${name ?? ''} ${slug}`))

/** The words and phrases by which a task is known to need this skill. */
export const topicsOf = ({ id }: InstalledSkill): readonly string[] =>
  readGuidance(id)?.topics.map(({ text }) => text) ?? []

type Guidance = ReturnType<typeof guidanceOf>

/** All that a prompt may need of a skill. Each task waits for it, so it is put together only once for each file. */
function guidanceOf(skill: InstalledSkill, text: SkillText) {
  const { slug, installDir } = skill
  const { name: title = slug, description = '(no description)', body } = text
  const line = `- ${title}: ${oneLine(description)}`
  return { slug, title, description, body, line, installDir, topics: topicsIn(skill, text).map(asTopic) }
}

interface Reading {
  readonly path: string
  readonly size: number
  readonly mtimeMs: number
  readonly ctimeMs: number
  readonly guidance: Guidance
}

/** Skills as they were last read, by their id. */
const readings = new Map<string, Reading>()

/** What a skill's file says. Null if it is gone, and the task is done without it. */
function readGuidance(id: string): Guidance | null {
  const last = readings.get(id)
  if (last && isUnchanged(last)) return last.guidance
  // The skill may lie elsewhere by now, and another one in its former folder.
  const skill = installedSkill(id)
  if (!skill) return null
  const path = join(skill.installDir, 'SKILL.md')
  try {
    const { size, mtimeMs, ctimeMs } = statSync(path)
    const guidance = guidanceOf(skill, parseFrontmatter(readFileSync(path, 'utf8')))
    readings.set(id, { path, size, mtimeMs, ctimeMs, guidance })
    return guidance
  } catch (error) {
    console.warn(`[Skills] ${skill.skillId} can't be read:`, error)
    return null
  }
}

/** Whether a file is still as it was read. One that can't be looked at is read again, which says why. */
function isUnchanged({ path, size, mtimeMs, ctimeMs }: Reading): boolean {
  try {
    const now = statSync(path)
    return now.size === size && now.mtimeMs === mtimeMs && now.ctimeMs === ctimeMs
  } catch {
    return false
  }
}

function supportingFiles(installDir: string): string {
  const others = readdirSync(installDir).filter(name => name !== 'SKILL.md' && name !== 'manifest.json')
  return others.length > 0 ? `\n(Supporting files present but not loaded: ${others.join(', ')})` : ''
}
