import { app, dialog } from 'electron'
import { DEFAULT_ROOT, missingRoot, POINTER_FILE } from '../storage/pointer.ts'

const TRY_AGAIN = 0
const QUIT = 2

/**
 * Goes on in the user's workspace. When its folder is missing, they decide: a new workspace, or an old one, that opened
 * by itself would look as if all their work were lost.
 */
export async function findWorkspace(goOn: () => Promise<void>): Promise<void> {
  for (let missing = missingRoot(); missing; missing = missingRoot()) {
    await app.whenReady()
    const choice = await ask(missing)
    if (choice === QUIT) return quit(missing)
    if (choice !== TRY_AGAIN) break
  }
  await goOn()
}

async function ask(missing: string): Promise<number> {
  const { response } = await dialog.showMessageBox({
    type: 'warning',
    message: `The folder of your workspace is missing: ${missing}`,
    detail:
      'If it lies on a drive that isn’t connected, connect the drive and try again. ' +
      `The default workspace ${DEFAULT_ROOT} is another one: the agents and tasks of yours aren’t in it.`,
    buttons: ['Try again', 'Open the default workspace', 'Quit'],
    defaultId: TRY_AGAIN,
    cancelId: QUIT,
    noLink: true,
  })
  return response
}

/** Also where nobody can be asked, so the way out has to be told. */
function quit(missing: string): void {
  console.error(
    `The workspace folder ${missing} is missing. Connect its drive, or delete ${POINTER_FILE} to use ${DEFAULT_ROOT}, ` +
      'then start DuvevOV again.',
  )
  app.exit(1)
}
