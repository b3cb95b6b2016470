/**
 * Supplies the sentence that explains a risky command, chosen by the first word of the line alone.
 * Any line that begins with another word gets a general sentence, for example "make all".
 */
const DANGERS: Readonly<Record<string, string>> = {
  rm: 'permanently deletes files or directories',
  mv: 'moves or renames files, potentially overwriting existing ones',
  dd: 'writes raw data to block devices — can erase entire disks',
  truncate: 'resizes or empties files',
  shred: 'securely erases file data',
  curl: 'makes outbound network requests',
  wget: 'downloads files from the network',
  scp: 'transfers files over SSH',
  rsync: 'syncs files, possibly deleting or overwriting at the destination',
  ssh: 'opens a remote shell connection',
  chmod: 'changes file permissions',
  chown: 'changes file ownership',
  kill: 'terminates a running process',
  pkill: 'kills processes by name',
  killall: 'kills all processes matching a name',
  brew: 'modifies system-wide Homebrew packages',
  npm: 'installs or removes Node.js packages',
  pip: 'installs or removes Python packages',
  pip3: 'installs or removes Python packages',
  eval: 'executes a string as shell code',
  xargs: 'passes arguments to another command, potentially with side effects',
}

/** What the user reads before they decide about a command. */
export function explainDanger(command: string): string {
  // Without the trim, a leading space would make the first word empty.
  const [first = ''] = command.trim().split(/\s/, 1)
  // A plain lookup would also find what every object inherits, so a command called "constructor"
  // would put a function into the sentence.
  const danger = Object.hasOwn(DANGERS, first) ? DANGERS[first] : undefined
  return `This command ${danger ?? 'may modify files, the network, or system state'}. Review it carefully before approving.`
}
