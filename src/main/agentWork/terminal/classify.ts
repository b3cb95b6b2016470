import { type Command, forEachChild, parse, type SyntaxNode, type Word } from 'unbash'
import type { CommandAuditRow } from '../../../contract/index.ts'
import { isHarmless } from './harmless.ts'

export type CommandClass = CommandAuditRow['classification']

const PRIVILEGED = ['sudo', 'sudoedit', 'doas', 'su', 'pkexec', 'run0', 'runas']
const PRIVILEGED_WORD = new RegExp(`\\b(${PRIVILEGED.join('|')})\\b`, 'i')

/** The word for which a forbidden line is refused. */
export const privilegedWordIn = (line: string): string | undefined => PRIVILEGED_WORD.exec(line)?.[0]

const SHELLS = ['sh', 'bash', 'zsh', 'fish', 'dash', 'csh', 'tcsh', 'ksh']

/** Commands that start what their arguments name. The last ones start what stands there in brackets. */
const STARTERS = new Set([
  ...SHELLS,
  ...'env command exec builtin eval trap nohup nice ionice time timeout setsid stdbuf xargs find'.split(' '),
  ...'parallel watch script flock busybox caffeinate ssh cmd start call if powershell pwsh'.split(' '),
  ...'printf test [ let declare typeset local export readonly read unset mapfile readarray'.split(' '),
])

/** Patterns that make a line dangerous, wherever they stand in it. */
const DANGEROUS = [
  />\s*\S/,
  new RegExp(`\\|\\s*(${SHELLS.join('|')})\\b`),
  /\b(rm|truncate|dd|shred|mv|curl|wget|scp|rsync|ssh|sftp|nc|netcat|telnet|apt|apt-get|yum|dnf|pacman)\b/,
  /\b(chmod|chown|chgrp|kill|pkill|killall|eval|exec|source|xargs)\b/,
  /\b(brew\s+(install|uninstall|upgrade)|npm\s+(install|uninstall)|yarn\s+(add|remove)|pip3?\s+install)\b/,
]

/**
 * Signs that shells read in different ways, so that one starts what another takes for a quoted text. Also signs that
 * run the value of a variable.
 */
const AMBIGUOUS = /\$['"[]|[<>]\(|&>|\|&|<<<|\[\[|\(\(|\$\{\w*[^\w}]/

/**
 * Whether a line is too much to parse. Each substitution is parsed again with all those inside it, which could take
 * minutes.
 */
const isTooMuch = (line: string) => line.length > 10_000 || line.split('$(').length > 50

/** What may happen to a command line. Only what clearly does no harm is safe. */
export function classifyCommand(line: string): CommandClass {
  if (isHarmless(line) && !DANGEROUS.some(pattern => pattern.test(line))) return 'safe'
  return takesRights(line) ? 'forbidden' : 'dangerous'
}

/** Whether a command in the line uses another user's rights or could do so, as far as that can be told. */
function takesRights(line: string): boolean {
  if (process.platform === 'win32') return commandsOfWindows(line).some(words => judge(words) === 'forbidden')
  const judgements = isTooMuch(line) ? ['unclear'] : judgeAll(line)
  return judgements.includes('forbidden') || (judgements.includes('unclear') && PRIVILEGED_WORD.test(line))
}

/** How a single command is judged. "unclear" means that it could start any other word of the line. */
type Judgement = 'forbidden' | 'unclear' | 'plain'

function judgeAll(line: string): Judgement[] {
  const commands: Command[] = []
  let isClear = !AMBIGUOUS.test(line)
  const visit = (node: SyntaxNode): void => {
    if (node.type === 'Command') commands.push(node)
    if ('errors' in node && node.errors?.length) isClear = false
    forEachChild(node, visit)
  }
  visit(parse(line))
  return [...commands.map(judgeCommand), isClear && commands.length > 0 ? 'plain' : 'unclear']
}

function judgeCommand({ name, args }: Command): Judgement {
  if (!name) return 'plain'
  if (!isFixed(name)) return 'unclear'
  return judge([name.value, ...args.map(arg => (arg.type === 'Word' ? arg.value : arg.text))])
}

/** Whether a word is always the same, and doesn't depend on variables, files or other commands. */
const isFixed = ({ parts = [] }: Word): boolean =>
  parts.every(part =>
    part.type === 'DoubleQuoted'
      ? part.parts.every(({ type }) => type === 'Literal')
      : part.type === 'Literal' || part.type === 'SingleQuoted',
  )

function judge([name = '', ...args]: readonly string[]): Judgement {
  // Capitals are ignored, since macOS and Windows ignore them in file names.
  const program = name
    .replace(/^.*[\\/]/, '')
    .replace(/\.\w+$/, '')
    .toLowerCase()
  if (PRIVILEGED.includes(program)) return 'forbidden'
  if (STARTERS.has(program)) {
    const started = args.flatMap(arg => [arg, arg.replace(/^(-\w|--[\w-]+=)/, '')])
    if (started.some(line => line !== '' && takesRights(line))) return 'forbidden'
  }
  // A shell without a script reads its commands from elsewhere, so nobody knows them.
  return SHELLS.includes(program) && args.every(arg => arg.startsWith('-')) ? 'unclear' : 'plain'
}

/**
 * The commands in a line for Windows. Quotes are ignored, since its interpreter has none that surely hide a separator.
 * This can only find more commands than there are.
 */
function commandsOfWindows(line: string): string[][] {
  // Windows replaces variables before it splits the line, so a line with one can hold any command.
  if (/[%!]/.test(line)) return [[line], [privilegedWordIn(line) ?? '']]
  return line
    .replace(/["^]/g, '')
    .split(/[&|()\r\n]+/)
    .map(part => part.split(/[\s,;=@]+/).filter(Boolean))
    .filter(words => words.length > 0)
}
