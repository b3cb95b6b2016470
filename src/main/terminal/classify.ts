import { type Command, forEachChild, parse, type SyntaxNode, type Word } from 'unbash'
import type { CommandAuditRow } from '../../contract/index.ts'

export type CommandClass = CommandAuditRow['classification']

const PRIVILEGED = ['sudo', 'sudoedit', 'doas', 'su', 'pkexec', 'run0', 'runas']
const PRIVILEGED_WORD = new RegExp(`\\b(${PRIVILEGED.join('|')})\\b`, 'i')

/** What a forbidden line is refused for. */
export const privilegedWordIn = (line: string): string | undefined => PRIVILEGED_WORD.exec(line)?.[0]

const SHELLS = ['sh', 'bash', 'zsh', 'fish', 'dash', 'csh', 'tcsh', 'ksh']

/** They start what their arguments name. */
const STARTERS = new Set([
  ...SHELLS,
  ...'env command exec builtin eval trap nohup nice ionice time timeout setsid stdbuf xargs find'.split(' '),
  ...'parallel watch script flock busybox caffeinate ssh cmd start call if powershell pwsh'.split(' '),
])

/** Wherever they stand in the line. */
const DANGEROUS = [
  />\s*\S/,
  new RegExp(`\\|\\s*(${SHELLS.join('|')})\\b`),
  /\b(rm|truncate|dd|shred|mv|curl|wget|scp|rsync|ssh|sftp|nc|netcat|telnet|apt|apt-get|yum|dnf|pacman)\b/,
  /\b(chmod|chown|chgrp|kill|pkill|killall|eval|exec|source|xargs)\b/,
  /\b(brew\s+(install|uninstall|upgrade)|npm\s+(install|uninstall)|yarn\s+(add|remove)|pip3?\s+install)\b/,
]

/** They only read, unless an argument is one of those below. */
const READING = new Set(
  (
    'ls cat grep egrep fgrep rgrep find pwd which whereis type echo printf head tail wc sort uniq cut tr paste diff ' +
    'comm cmp stat file du df lsof lsblk mount ps top htop uptime uname env printenv date cal whoami id groups ' +
    'hostname md5 md5sum sha1sum sha256sum ffprobe mediainfo'
  ).split(' '),
)

const WRITING_ARGUMENTS: Readonly<Record<string, RegExp>> = {
  find: /^-(delete|exec|ok|fprint|fls)/,
  // Long options can be shortened.
  sort: /^(-[^-]*o|--(o|co)|\/o)/i,
  git: /^--ou/,
  file: /^(-[^-]*C|--co)/,
  ffprobe: /^-(o|report)/,
  mediainfo: /^--logfile/i,
  env: /./,
}

/** Of the arguments of git. */
const GIT_READING = [
  /^(status|log|diff|show|describe|shortlog|blame|ls-files|ls-tree|rev-parse)( |$)/,
  /^(stash list|config --list|config --get|remote show|branch --list|tag -l)( |$)/,
  /^(branch( -[arv]+| --all| --remotes| --show-current)*|remote( -v)?|tag|fetch --dry-run)$/,
]

/** What the shells that can be the system's read in different ways, so that one of them starts what another quotes. */
const AMBIGUOUS = /\$['"]|[<>]\(|&>|\|&|<<<|\[\[|(?<!\$)\(\(/

/** Each substitution is parsed again with those in it, so that a line could keep the parser busy for a minute. */
const isTooMuch = (line: string) => line.length > 10_000 || line.split('$(').length > 50

/** What may happen to a command line: each command in it is judged, and the worst decides. */
export function classifyCommand(line: string): CommandClass {
  if (process.platform === 'win32') return worst(commandsOfWindows(line).map(judgeWords), line)
  if (isTooMuch(line)) return worst(['unclear'], line)
  const commands: Command[] = []
  let isClear = !AMBIGUOUS.test(line)
  const visit = (node: SyntaxNode): void => {
    if (node.type === 'Command') commands.push(node)
    if ('errors' in node && node.errors?.length) isClear = false
    forEachChild(node, visit)
  }
  visit(parse(line))
  return worst([...commands.map(judge), isClear && commands.length > 0 ? 'safe' : 'unclear'], line)
}

/** Unclear is what can start any other word of the line. */
type Judgement = CommandClass | 'unclear'

function worst(judgements: readonly Judgement[], line: string): CommandClass {
  const isUnclear = judgements.includes('unclear')
  if (judgements.includes('forbidden') || (isUnclear && PRIVILEGED_WORD.test(line))) return 'forbidden'
  const isDangerous = isUnclear || judgements.includes('dangerous')
  return isDangerous || DANGEROUS.some(pattern => pattern.test(line)) ? 'dangerous' : 'safe'
}

function judge({ name, args, prefix }: Command): Judgement {
  // Assignments can change what later commands do.
  if (!name) return 'dangerous'
  if (!isFixed(name)) return 'unclear'
  const words = args.map(arg => (arg.type === 'Word' ? arg.value : arg.text))
  const judgement = judgeWords([name.value, ...words])
  if (judgement !== 'safe') return judgement
  const canWrite = name.value in WRITING_ARGUMENTS
  const isKnown = !canWrite || args.every(arg => arg.type === 'Word' && isFixed(arg))
  return isKnown && prefix.length === 0 ? 'safe' : 'dangerous'
}

/** Whether it reads the same whatever the variables, files and other commands say. */
const isFixed = ({ parts = [] }: Word): boolean =>
  parts.every(part =>
    part.type === 'DoubleQuoted'
      ? part.parts.every(({ type }) => type === 'Literal')
      : part.type === 'Literal' || part.type === 'SingleQuoted',
  )

function judgeWords([name = '', ...args]: readonly string[]): Judgement {
  // File names are the same in capitals on macOS and Windows.
  const program = name
    .replace(/^.*[\\/]/, '')
    .replace(/\.\w+$/, '')
    .toLowerCase()
  if (PRIVILEGED.includes(program)) return 'forbidden'
  if (STARTERS.has(program)) {
    const started = args.flatMap(arg => [arg, arg.replace(/^(-\w|--[\w-]+=)/, '')])
    if (started.some(line => line !== '' && classifyCommand(line) === 'forbidden')) return 'forbidden'
  }
  // A shell without a script reads its commands from elsewhere.
  if (SHELLS.includes(program) && args.every(arg => arg.startsWith('-'))) return 'unclear'

  const isReading =
    name === 'git' ? GIT_READING.some(pattern => pattern.test(args.join(' '))) : READING.has(name)
  const writes = args.some(arg => WRITING_ARGUMENTS[name]?.test(arg)) || (name === 'uniq' && args.length > 1)
  return isReading && !writes ? 'safe' : 'dangerous'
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
