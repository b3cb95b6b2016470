import { WITHOUT_PROGRAMS_OF_GIT } from './harmless.ts'
import { runCommand } from './runCommand.ts'

const PROGRAMS =
  '"^(diff|filter)[.].*[.](command|textconv|clean|smudge|process)$|^diff[.]external$|partialclone$|promisor$"'
const FIRST_OF_OTHERS = process.platform === 'win32' ? 'findstr /b 160000' : 'grep -m1 ^160000'

/**
 * Whether git could start what the folder's repository names, also while it only reads: filters, programs that compare, and
 * whatever a repository inside of it names in its turn.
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
