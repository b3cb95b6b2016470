import { globSync, readFileSync } from 'node:fs'
import { isBuiltin } from 'node:module'
import { posix } from 'node:path'

interface Rule {
  /** The files for which this rule counts. If several rules fit, the first does. $1 stands for their own folder. */
  readonly from: RegExp
  /** The files that they may import, besides those in that folder. */
  readonly files: readonly string[]
  readonly packages: 'any' | 'libraries' | 'none' | readonly string[]
  readonly instead: string
}

const TO_SUBSYSTEMS = ['src/contract/', 'src/main/[^/]+/[^/]+/index.ts', 'resources/']

/** The quarters of the main process. Each may import itself and those before it. */
const QUARTERS = [
  'frame',
  'records',
  'models',
  'services',
  'agentWork',
  'speech',
  'screens',
  'learning',
  'keeping',
  'chief',
  'start',
]

/** The parts of storage that open no workspace when they load. */
const WITHOUT_WORKSPACE =
  'src/main/frame/storage/(databaseFailure|firstBytes|patiently|pointer|realPathInside|replaceFile|sqlite).ts'

const RULES: readonly Rule[] = [
  {
    from: /^(src\/contract\/)/,
    files: [],
    packages: 'none',
    instead: 'The contract imports nothing: write the type or constant that it needs in src/contract.',
  },
  {
    from: /^(src\/main\/frame\/errors\/)/,
    files: ['src/contract/'],
    packages: 'any',
    instead: 'Everything else uses the errors: hand the value in from the subsystem that has it.',
  },
  {
    from: /^(src\/main\/frame\/storage\/)(?:pointer|root|log|db)\b/,
    files: ['src/contract/', 'src/main/frame/errors/index.ts'],
    packages: 'any',
    instead: 'Everything loads after the base of storage: hand the value in from the subsystem that has it.',
  },
  {
    // These folders load before the workspace is found, or in a separate thread.
    from: /^(src\/main\/(?:start\/startup|keeping\/arrival|frame\/fileWork)\/)/,
    files: [WITHOUT_WORKSPACE, ...TO_SUBSYSTEMS],
    packages: 'any',
    instead: 'Import the src/contract type, or what the index.ts of that subsystem exports.',
  },
  {
    from: /^(src\/main\/[^/]+\/[^/]+\/)/,
    files: TO_SUBSYSTEMS,
    packages: 'any',
    instead: 'Import the src/contract type, or what the index.ts of that subsystem exports.',
  },
  {
    from: /^src\/main\/[^/]+$/,
    files: ['src/main/[^/]+$', ...TO_SUBSYSTEMS],
    packages: 'any',
    instead: 'Import what the index.ts of that subsystem exports.',
  },
  {
    from: /^(src\/bridge\/)/,
    files: ['src/contract/'],
    packages: ['electron'],
    instead:
      'What is installed into pages imports src/contract and electron: ask the main process by a channel.',
  },
  {
    from: /^(src\/renderer\/[^/]+\/)/,
    files: ['src/contract/', 'src/renderer/shared/', 'resources/'],
    packages: 'libraries',
    instead:
      'A page imports src/contract and src/renderer/shared: ask the main process through window.tavik.',
  },
  {
    from: /^(src\/shell\/)/,
    files: [],
    packages: 'any',
    instead: 'The shell knows nothing of the application: imitate what Electron offers instead.',
  },
]

/** Tests and their helpers may also import these. */
const FOR_TESTS = ['test/', 'src/.*/testing[^/]*$']

interface Import {
  readonly name: string
  readonly typeOnly: boolean
}

const STATEMENT = /^[ \t]*(?:import|export)\s+(type\s+)?(?:[\w\s{},*$]*?\bfrom\s*)?['"]([^'"\n]+)['"]/gm
const CALL = /\bimport\(\s*['"]([^'"\n]+)['"]/g

export function importsOf(source: string): Import[] {
  return [
    ...source.matchAll(STATEMENT).map(([, type, name = '']) => ({ name, typeOnly: type !== undefined })),
    ...source.matchAll(CALL).map(([, name = '']) => ({ name, typeOnly: false })),
  ]
}

/** What is wrong with an import, and what to import instead; undefined if it is fine. */
export function objection(file: string, { name, typeOnly }: Import): string | undefined {
  const rule = RULES.find(({ from }) => from.test(file))
  if (!rule) return undefined
  const isTest = isForTests(file)
  const target = fileMeant(file, name)
  const [own, other] = [file, target ?? ''].map(quarterOf)
  if (!isTest && own && other && QUARTERS.indexOf(other) > QUARTERS.indexOf(own)) {
    return `${file} imports ${target}. What lies in ${own} knows nothing of ${other}: hand it in from there.`
  }
  const fine = target ? mayImportFile(rule, file, target, isTest) : isTest || mayImportPackage(rule, name)
  if (!fine) return `${file} imports ${target ?? name}. ${rule.instead}`
  if (file.startsWith('src/shell/') && name === 'electron' && !typeOnly) {
    return `${file} imports electron, in whose place it stands. Write "import type" for its types.`
  }
  return undefined
}

const quarterOf = (file: string) => /^src\/main\/([^/]+)\//.exec(file)?.[1]

const isForTests = (file: string) => /\.test\.tsx?$|\/testing[^/]*$/.test(file)

const fileMeant = (file: string, name: string) =>
  name.startsWith('.') ? posix.join(posix.dirname(file), name.replace(/\?.*$/, '')) : undefined

function mayImportFile(rule: Rule, file: string, target: string, isTest: boolean): boolean {
  const own = rule.from.exec(file)?.[1]
  if (own && target.startsWith(own)) return true
  const others = isTest ? [...rule.files, ...FOR_TESTS] : rule.files
  return others.some(pattern => new RegExp(`^${pattern}`).test(target))
}

function mayImportPackage({ packages }: Rule, name: string): boolean {
  if (packages === 'any') return true
  if (packages === 'none') return false
  if (packages === 'libraries') return !isBuiltin(name) && name !== 'electron'
  return packages.includes(name)
}

/**
 * Matches the part to which a file belongs: a subsystem, or a folder of a page. A file directly beside such folders is
 * a part of its own.
 */
const PART = /^src\/(?:main\/[^/]+|renderer\/src\/(?:components|lib)|renderer(?!\/src))\/[^/]+(?=\/)/

/**
 * The circles in which files or parts import each other. Between files, types don't count, since they don't exist when
 * the program runs. The shell is left out: as in Electron, its windows, pages and sessions know each other.
 */
export function circles(importsByFile: ReadonlyMap<string, readonly Import[]>): string[] {
  const files = new Map<string, Set<string>>()
  const parts = new Map<string, Set<string>>()
  for (const [file, imports] of importsByFile) {
    if (isForTests(file) || file.startsWith('src/shell/')) continue
    for (const { name, typeOnly } of imports) {
      const target = fileMeant(file, name)
      if (!target || !importsByFile.has(target)) continue
      if (!typeOnly) add(files, file, target)
      const [from, to] = [partOf(file), partOf(target)]
      if (from !== to) add(parts, from, to)
    }
  }
  return [...circlesIn(files), ...circlesIn(parts)]
}

const partOf = (file: string) => PART.exec(file)?.[0] ?? file

function add(graph: Map<string, Set<string>>, from: string, to: string): void {
  graph.set(from, (graph.get(from) ?? new Set()).add(to))
}

function circlesIn(graph: ReadonlyMap<string, ReadonlySet<string>>): string[] {
  const found: string[] = []
  const done = new Set<string>()
  function follow(node: string, way: readonly string[]): void {
    if (way.includes(node)) found.push([...way.slice(way.indexOf(node)), node].join(' → '))
    if (done.has(node)) return
    done.add(node)
    for (const next of graph.get(node) ?? []) follow(next, [...way, node])
  }
  for (const node of graph.keys()) follow(node, [])
  return found
}

if (import.meta.main) {
  const files = globSync('src/**/*.{ts,tsx}').map(file => file.replaceAll('\\', '/'))
  const imports = new Map(files.map(file => [file, importsOf(readFileSync(file, 'utf8'))]))
  const objections = [
    ...[...imports].flatMap(([file, each]) => each.flatMap(one => objection(file, one) ?? [])),
    ...circles(imports).map(way => `Imports run in a circle: ${way}. Move what both need below them.`),
  ]
  for (const sentence of objections) console.error(sentence)
  process.exitCode = objections.length > 0 ? 1 : 0
}
