// The command lines that run without asking the user. Only these forms do, so it doesn't matter how a shell would read
// any other.

/** Commands, each with a pattern for the arguments that it may have. */
type Forms = ReadonlyMap<string, RegExp>

const ANYTHING = /^/
const NOTHING = /(?!)/
const NO_OPTION = '[^-].*'

const forms = (allowed: RegExp, names: string) => names.split(', ').map(name => [name, allowed] as const)
const form = (name: string, ...allowed: readonly string[]) =>
  [name, new RegExp(`^(?:${allowed.join('|')})$`, 's')] as const

const GIT_READING = [
  '-\\d+',
  '-[abnpsuvz]+',
  '--(all|oneline|graph|stat|short|porcelain|cached|staged|name-only|name-status|decorate|reverse)',
  '--',
  '--(abbrev-ref|show-toplevel)',
  '--(author|since|until|after|before|grep|max-count)=.*',
  // A format with a G checks signatures, with a program that the repository names.
  '--(format|pretty)=[^G]*',
  NO_OPTION,
]
const GIT: Forms = new Map([
  ...'status, log, diff, show, describe, shortlog, blame, ls-files, ls-tree, rev-parse'
    .split(', ')
    .map(name => form(`git ${name}`, ...GIT_READING)),
  ...forms(NOTHING, 'git tag, git stash list, git config --list'),
  form('git branch', '-[arv]+', '--(all|remotes|show-current|list)'),
  form('git remote', '-v'),
  form('git tag -l', NO_OPTION),
  form('git config --get', NO_OPTION),
])

/**
 * The commands that may run on macOS and Linux. The first ones have no argument that writes, starts or reaches
 * anything. The others may only have the arguments that are listed.
 */
const FORMS: Forms = new Map([
  ...GIT,
  ...forms(ANYTHING, 'ls, cat, grep, egrep, fgrep, rgrep, head, tail, wc, cut, tr, paste, diff, comm, cmp'),
  ...forms(ANYTHING, 'pwd, which, whereis, type, echo, stat, du, df, lsblk, ps, uptime, uname, printenv'),
  ...forms(ANYTHING, 'cal, whoami, id, groups, md5, md5sum, sha1sum, sha256sum'),
  ...forms(NOTHING, 'env, mount, lsof, top, htop, hostname'),
  form('date', '\\+.*', '-[uR]', '-I\\w*'),
  form('file', '-[bihL]+', '--mime(-type|-encoding)?', NO_OPTION),
  form(
    'find',
    '-(i?name|i?path|type|maxdepth|mindepth|size|[amc](time|min)|newer|empty|prune|print0?|not|o|a)',
    '-\\d+[a-zA-Z]?',
    NO_OPTION,
  ),
  form('printf', '(?!-)([^%]|%s|%%)*'),
  form('sort', '-[bdfghiMnRruVz]+', '-k[\\d.,a-zA-Z]+', '-t.?', NO_OPTION),
  // Its second argument isn't allowed, since `uniq` writes into that file.
  form('uniq', '-[cdiu]+'),
  // No colon, since that could make it an address on the web.
  form('ffprobe', '-(hide_banner|v|loglevel|print_format|show_(format|streams|entries))', '[^-:][^:]*'),
  form('mediainfo', '-f', '--Full', '--Output=\\w+', '[^-:][^:]*'),
])

const FORMS_OF_WINDOWS: Forms = new Map([
  ...GIT,
  ...forms(ANYTHING, 'type, echo, find, findstr, whoami'),
  ...forms(NOTHING, 'hostname'),
  form('sort', '[^/]+'),
])

/**
 * The words that a line may have: plain letters, quotes in which no shell replaces anything, file patterns, and
 * variables by their bare names.
 */
const VARIABLE = '\\$[A-Za-z_]\\w*(?![\\w\\[])'
const WORD = `(?:[\\p{L}\\p{M}\\p{N}_./:@%+,=~*?-]|'[^']*'|"(?:[^"$\`\\\\!]|${VARIABLE})*"|${VARIABLE})+`
const COMMAND = `${WORD}(?:[ \\t]+${WORD})*`
const LINE = new RegExp(`^\\s*${COMMAND}(?:\\s*(?:\\|\\|?|&&|;|\\n)\\s*${COMMAND})*\\s*$`, 'u')
const COMMANDS = new RegExp(COMMAND, 'gu')
const WORDS = new RegExp(WORD, 'gu')

/** A word that is always the same, whatever the variables and files are called. */
const FIXED = /^(?:[^'"$*?]|'[^']*'|"[^"$]*")+$/
const withoutQuotes = (word: string) => word.replace(/'([^']*)'|"([^"]*)"/g, '$1$2')

/**
 * A line that may run on Windows. Few signs are allowed, since its interpreter has no quotes that surely hide one. Two
 * slashes could lead to another computer.
 */
const LINE_OF_WINDOWS = /^(?!.*[\\/]"*[\\/])[\p{L}\p{M}\p{N} _.:\\/*+"|-]+$/u

const LONGEST = 2000

/** Whether a command line can do nothing but read. */
export function isHarmless(line: string): boolean {
  if (line.length > LONGEST) return false
  if (process.platform === 'win32') {
    const commands = line.replaceAll('"', '').split('|')
    return (
      LINE_OF_WINDOWS.test(line) && commands.every(each => onlyReads(each.match(/\S+/g), FORMS_OF_WINDOWS))
    )
  }
  return LINE.test(line) && line.match(COMMANDS)?.every(each => onlyReads(each.match(WORDS), FORMS)) === true
}

function onlyReads(words: readonly string[] | null, known: Forms): boolean {
  const named = [3, 2, 1].find(length => known.has(words?.slice(0, length).join(' ') ?? ''))
  const allowed = known.get(words?.slice(0, named).join(' ') ?? '')
  if (!words || !allowed) return false
  return (
    allowed === ANYTHING ||
    words.slice(named).every(word => FIXED.test(word) && allowed.test(withoutQuotes(word)))
  )
}
