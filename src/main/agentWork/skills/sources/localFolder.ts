import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { join, sep } from 'node:path'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { isPlainName, WORKSPACE_DIR } from '../../../frame/storage/index.ts'
import { fold, isWithoutBlanks, wordsOf } from '../../../frame/text/index.ts'
import { checkGuidance, checkSize, computeFileSetHash, contentsOf, type SkillSource } from './source.ts'

/** The folder for the user's own skills, with a folder for each. The user creates it. */
export const LOCAL_SKILLS_DIR = join(WORKSPACE_DIR, 'config', 'local-skills')

const markerOf = (id: string) => join(LOCAL_SKILLS_DIR, id, 'SKILL.md')

/** Skills that the user has put into the workspace. */
export const localFolderSource: SkillSource = {
  sourceName: 'local-folder',

  async search(query, limit) {
    const words = wordsOf(fold(query)).filter(word => word.length >= 3 || isWithoutBlanks(word))
    const isMeant = (id: string) => {
      const text = fold(`${id}\n${readFileSync(markerOf(id), 'utf8')}`)
      return words.length === 0 || words.some(word => text.includes(word))
    }
    /** How much of a skill's name the query names. */
    const share = (id: string) => {
      const own = wordsOf(fold(id.replace(/[-_]/g, ' ')))
      return own.filter(word => words.includes(word)).length / (own.length || 1)
    }
    const source = `local:${LOCAL_SKILLS_DIR}`
    return slugs()
      .filter(isMeant)
      .toSorted((one, other) => share(other) - share(one))
      .slice(0, limit)
      .map(id => ({ id, slug: id, name: id, source, installs: null }))
  },

  async detail(id) {
    const folder = join(LOCAL_SKILLS_DIR, id)
    if (!isPlainName(id) || !existsSync(markerOf(id))) {
      throw new ExplainedError(`Local skill '${id}' not found under ${LOCAL_SKILLS_DIR}`)
    }
    const found = filesIn(folder)
    checkSize(
      id,
      found.map(({ size }) => size),
    )
    const files = found.map(({ path }) => ({
      path: path.replaceAll(sep, '/'),
      contents: contentsOf(readFileSync(join(folder, path))),
    }))
    checkGuidance(id, files)
    return {
      id,
      slug: id,
      source: `local:${LOCAL_SKILLS_DIR}`,
      files,
      hash: computeFileSetHash(files),
      fetchedVia: `local-folder:${folder}`,
      pinnedCommit: null,
      catalogHashComparison: 'unavailable:local-source-has-no-catalog',
    }
  },

  audits: async () => [],
}

const names = (): string[] => (existsSync(LOCAL_SKILLS_DIR) ? readdirSync(LOCAL_SKILLS_DIR) : [])
const slugs = () => names().filter(name => existsSync(markerOf(name)))

/**
 * Names something in that folder that isn't found as a skill, and why. Windows, for example, hides that a file is
 * called "SKILL.md.txt".
 */
export function misplacedSkills(): string | null {
  const isText = (name: string) => /^skill\b/i.test(name)
  for (const name of names().filter(each => !each.startsWith('.') && !existsSync(markerOf(each)))) {
    const path = join(LOCAL_SKILLS_DIR, name)
    if (statSync(path, { throwIfNoEntry: false })?.isDirectory()) {
      const file = readdirSync(path).find(isText)
      return `“${name}” isn’t found there, since it has no file called exactly SKILL.md${file ? `, only “${file}”` : ''}.`
    }
    if (isText(name)) return `“${name}” isn’t found there, since it needs a folder of its own.`
  }
  return null
}

/** The files of a skill, without those that Git keeps beside them in a cloned one. */
const filesIn = (folder: string) =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter(path => path.split(sep)[0] !== '.git')
    .map(path => ({ path, stat: statSync(join(folder, path), { throwIfNoEntry: false }) }))
    .flatMap(({ path, stat }) => (stat?.isFile() ? { path, size: stat.size } : []))
