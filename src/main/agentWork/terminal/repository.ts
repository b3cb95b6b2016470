import { runCommand } from './runCommand.ts'

/**
 * Settings that keep git from starting programs which a repository names. Git starts some even while it only reads, and
 * nobody was asked about them.
 */
export const WITHOUT_PROGRAMS_OF_GIT = Object.fromEntries(
  [
    ['core.fsmonitor', 'false'],
    ['core.hooksPath', '/dev/null'],
    ['log.showSignature', 'false'],
  ].flatMap(([key, value], index, { length }) => [
    ['GIT_CONFIG_COUNT', String(length)],
    [`GIT_CONFIG_KEY_${index}`, key],
    [`GIT_CONFIG_VALUE_${index}`, value],
  ]),
)

const PROGRAMS =
  '"^(diff|filter)[.].*[.](command|textconv|clean|smudge|process)$|^diff[.]external$|partialclone$|promisor$"'
const FIRST_OF_OTHERS = process.platform === 'win32' ? 'findstr /b 160000' : 'grep -m1 ^160000'

/**
 * Whether git could start programs that the folder's repository names, even while it only reads. These are filters,
 * programs that compare files, and those that a repository inside of it names.
 */
export async function hasOwnPrograms(cwd: string): Promise<boolean> {
  const named = ['--local', '--worktree'].map(
    where => `git config ${where} --includes --name-only --get-regexp ${PROGRAMS}`,
  )
  const question = [...named, `git ls-files --stage :/ | ${FIRST_OF_OTHERS}`].join(
    process.platform === 'win32' ? ' & ' : '; ',
  )
  const { stdout } = await runCommand(question, cwd, new AbortController().signal, {
    env: WITHOUT_PROGRAMS_OF_GIT,
  })
  return stdout.trim() !== ''
}
