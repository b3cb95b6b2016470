import { existsSync } from 'node:fs'
import { app, dialog } from 'electron'
import {
  abandonMove,
  enterFolder,
  type MovingCopy,
  movingCopy,
  placeMoved,
  placeRestored,
} from '../arrival/index.ts'
import { forUser } from '../errors/index.ts'
import {
  activeRoot,
  DEFAULT_ROOT,
  missingRoot,
  POINTER_FILE,
  resolveWorkspaceDir,
} from '../storage/pointer.ts'

const TRY_AGAIN = 0
const QUIT = 2

/** Why the workspace can't be opened yet. */
interface Obstacle {
  readonly message: string
  readonly detail: string
  /** What the user can do but try again, and what has to be done for it before the start goes on. */
  readonly otherwise: string
  readonly prepare?: () => unknown
}

/**
 * Goes on in the user's workspace, once it is in its place. When its folder is missing, they decide: a new workspace, or
 * an old one, that opened by itself would look as if all their work were lost.
 */
export async function findWorkspace(goOn: () => Promise<void>): Promise<void> {
  for (let obstacle = await arrive(); obstacle; obstacle = await arrive()) {
    await app.whenReady()
    const choice = await ask(obstacle)
    if (choice === QUIT) return quit(obstacle)
    if (choice === TRY_AGAIN) continue
    await obstacle.prepare?.()
    break
  }
  const root = resolveWorkspaceDir()
  enterFolder(root)
  const failure = placeRestored(root)
  if (failure) await tellReturned(failure)
  await goOn()
}

async function arrive(): Promise<Obstacle | null> {
  const root = activeRoot()
  const copy = movingCopy(root)
  if (copy) return finishMove(root, copy)
  const missing = missingRoot()
  if (!missing) return null
  return {
    message: `The folder of your workspace is missing: ${missing}`,
    detail:
      'If it lies on a drive that isn’t connected, connect the drive and try again. ' +
      `The default workspace ${DEFAULT_ROOT} is another one: the agents and tasks of yours aren’t in it.`,
    otherwise: 'Open the default workspace',
  }
}

async function finishMove(root: string, copy: MovingCopy): Promise<Obstacle | null> {
  const { from, copiedAt } = copy
  if (!existsSync(from)) {
    return {
      message: `The former folder of your workspace is missing: ${from}`,
      detail:
        `Only that folder has what was done after ${new Date(copiedAt).toLocaleString()}, when the workspace was copied ` +
        `to ${root}. If it lies on a drive that isn’t connected, connect the drive and try again.`,
      otherwise: 'Open the copy',
      prepare: () => placeMoved(root, copy),
    }
  }
  try {
    await placeMoved(root, copy)
    return null
  } catch (error) {
    return {
      message: `Your workspace could not be moved to ${root}`,
      detail: `${forUser(error, 'workspace: move')} The workspace is whole in its former folder, ${from}.`,
      otherwise: 'Stay in the former folder',
      prepare: () => abandonMove(root, copy),
    }
  }
}

async function ask({ message, detail, otherwise }: Obstacle): Promise<number> {
  const { response } = await dialog.showMessageBox({
    type: 'warning',
    message,
    detail,
    buttons: ['Try again', otherwise, 'Quit'],
    defaultId: TRY_AGAIN,
    cancelId: QUIT,
    noLink: true,
  })
  return response
}

/** Also where nobody can be asked, so the way out has to be told. */
function quit({ message, detail }: Obstacle): void {
  console.error(
    `${message}\n${detail}\nTo use ${DEFAULT_ROOT} instead, delete ${POINTER_FILE}. Then start DuvevOV again.`,
  )
  app.exit(1)
}

async function tellReturned(reason: string): Promise<void> {
  await app.whenReady()
  await dialog.showMessageBox({
    type: 'warning',
    message: 'The backup could not be restored',
    detail: `Your workspace is as it was before. DuvevOV could not start with the backup (${reason}). Try another one.`,
    buttons: ['OK'],
    noLink: true,
  })
}
