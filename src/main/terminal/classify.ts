import { type Command, forEachChild, parse, type SyntaxNode, type Word } from 'unbash'
import type { CommandAuditRow } from '../../contract/index.ts'
import { isHarmless } from './harmless.ts'

export type CommandClass = CommandAuditRow['classification']

const PRIVILEGED = ['sudo', 'sudoedit', 'doas', 'su', 'pkexec', 'run0', 'runas']
const PRIVILEGED_WORD = new RegExp(`\\b(${PRIVILEGED.join('|')})\\b`, 'i')

/** What a forbidden line is refused for. */
export const privilegedWordIn = (line: string): string | undefined => PRIVILEGED_WORD.exec(line)?.[0]

const SHELLS = ['sh', 'bash', 'zsh', 'fish', 'dash', 'csh', 'tcsh', 'ksh']

/** They start what their arguments name, the last ones what stands in brackets there. */
const STARTERS = new Set([
  ...SHELLS,
  ...'env command exec builtin eval trap nohup nice ionice time timeout setsid stdbuf xargs find'.split(' '),
  ...'parallel watch script flock busybox caffeinate ssh cmd start call if powershell pwsh'.split(' '),
  ...'printf test [ let declare typeset local export readonly read unset mapfile readarray'.split(' '),
])

/** Wherever they stand in the line. */
const DANGEROUS = [
  />\s*\S/,
  new RegExp(`\\|\\s*(${SHELLS.join('|')})\\b`),
  /\b(rm|truncate|dd|shred|mv|curl|wget|scp|rsync|ssh|sftp|nc|netcat|telnet|apt|apt-get|yum|dnf|pacman)\b/,
  /\b(chmod|chown|chgrp|kill|pkill|killall|eval|exec|source|xargs)\b/,
  /\b(brew\s+(install|uninstall|upgrade)|npm\s+(install|uninstall)|yarn\s+(add|remove)|pip3?\s+install)\b/,
]

/**
 * What the shells that can be the system's read in different ways, so that one of them starts what another quotes, and
 * what runs the value of a variable.
 */
const AMBIGUOUS = /\$['"[]|[<>]\(|&>|\|&|<<<|\[\[|\(\(|\$\{\w*[^\w}]/

/** Each substitution is parsed again with those in it, so that a line could keep the parser busy for a minute. */
const isTooMuch = (line: string) => line.length > 10_000 || line.split('$(').length > 50

/** What may happen to a command line. Only what clearly does no harm is safe. */
export function classifyCommand(line: string): CommandClass {
  if (isHarmless(line) && !DANGEROUS.some(pattern => pattern.test(line))) return 'safe'
  return takesRights(line) ? 'forbidden' : 'dangerous'
}

/** Whether any command in it uses another user's rights, or could, as far as that can be told. */
function takesRights(line: string): boolean {
  if (process.platform === 'win32') return commandsOfWindows(line).some(words => judge(words) === 'forbidden')
  const judgements = isTooMuch(line) ? ['unclear'] : judgeAll(line)
  return judgements.includes('forbidden') || (judgements.includes('unclear') && PRIVILEGED_WORD.test(line))
}

/** Unclear is what can start any other word of the line. */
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

/** Whether it reads the same whatever the variables, files and other commands say. */
const isFixed = ({ parts = [] }: Word): boolean =>
  parts.every(part =>
    part.type === 'DoubleQuoted'
      ? part.parts.every(({ type }) => type === 'Literal')
      : part.type === 'Literal' || part.type === 'SingleQuoted',
  )

function judge([name = '', ...args]: readonly string[]): Judgement {
  // File names are the same in capitals on macOS and Windows.
  const program = name
    .replace(/^.*[\\/]/, '')
    .replace(/\.\w+$/, '')
    .toLowerCase()
  if (PRIVILEGED.includes(program)) return 'forbidden'
  if (STARTERS.has(program)) {
    const started = args.flatMap(arg => [arg, arg.replace(/^(-\w|--[\w-]+=)/, '')])
    if (started.some(line => line !== '' && takesRights(line))) return 'forbidden'
  }
  // A shell without a script reads its commands from elsewhere.
  return SHELLS.includes(program) && args.every(arg => arg.startsWith('-')) ? 'unclear' : 'plain'
}

/**
 * The command interpreter of Windows has no quotes that are sure to hide a separator. So none is believed, which can
 * only find more commands than there are.
 */
function commandsOfWindows(line: string): string[][] {
  // Variables are put in before anything is split.
  if (/[%!]/.test(line)) return [[line], [privilegedWordIn(line) ?? '']]
  return line
    .replace(/["^]/g, '')
    .split(/[&|()\r\n]+/)
    .map(part => part.split(/[\s,;=@]+/).filter(Boolean))
    .filter(words => words.length > 0)
}
