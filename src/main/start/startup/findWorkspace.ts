import { app, dialog } from 'electron'
import { ExplainedError, forUser, isFileHeld } from '../../frame/errors/index.ts'
import {
  activeRoot,
  DEFAULT_ROOT,
  isWorkspaceGone,
  missingRoot,
  POINTER_FILE,
  resolveWorkspaceDir,
} from '../../frame/storage/pointer.ts'
import { localMinute } from '../../frame/text/index.ts'
import {
  abandonMove,
  abandonRestore,
  enterFolder,
  isRestoring,
  isStillIn,
  type MovingCopy,
  movingCopy,
  placeMoved,
  placeRestored,
} from '../../keeping/arrival/index.ts'
import { partFromProgram } from './partFromProgram.ts'

const TRY_AGAIN = 'Try again'
const QUIT = 'Quit'

/** Why the workspace can't be opened yet. */
interface Obstacle {
  readonly message: string
  readonly detail: string
  /** A second way to go on, besides trying again: the button's text, and what has to be done for it. */
  readonly otherwise?: string
  readonly prepare?: () => unknown
}

/**
 * Goes on in the user's workspace, once it is in its place. When its folder is missing, they decide: a new workspace, or
 * an old one, that opened by itself would look as if all their work were lost.
 */
export async function findWorkspace(goOn: () => Promise<void>): Promise<void> {
  if (!(await isOvercome(arrive))) return
  const root = resolveWorkspaceDir()
  const refusal = partFromProgram(root, app.getAppPath())
  if (refusal) throw new ExplainedError(refusal)
  if (!(await isOvercome(() => finishRestore(root)))) return
  await goOn()
}

/** Repeats a check until nothing is in the way, or the user goes on without it. If they quit, this is false. */
async function isOvercome(look: () => Promise<Obstacle | null>): Promise<boolean> {
  for (let obstacle = await look(); obstacle; obstacle = await look()) {
    await app.whenReady()
    const choice = await ask(obstacle)
    if (choice === QUIT) {
      quit(obstacle)
      return false
    }
    if (choice === TRY_AGAIN) continue
    if (!obstacle.prepare) break
    try {
      await obstacle.prepare()
    } catch (error) {
      dialog.showErrorBox(obstacle.message, forUser(error, 'workspace: start'))
    }
  }
  return true
}

async function arrive(): Promise<Obstacle | null> {
  const root = activeRoot()
  const copy = movingCopy(root)
  if (copy) return finishMove(root, copy)
  const missing = missingRoot()
  if (!missing) return isWorkspaceGone(root) ? emptied(root) : null
  return {
    message: `The folder of your workspace is missing: ${missing}`,
    detail:
      'If it lies on a drive that isn’t connected, connect the drive and try again. ' +
      `The default workspace ${DEFAULT_ROOT} may be another one, or yours as it was before you moved it.`,
    otherwise: 'Open the default workspace',
  }
}

/** A new workspace has its folders before it is first opened. */
const emptied = (root: string): Obstacle => ({
  message: `Your workspace isn’t in its folder: ${root}`,
  detail:
    'If it lies on a drive or in an encrypted folder that isn’t connected, connect that and try again. ' +
    'If you have moved it, move it back first. If you have deleted it, you can begin anew there.',
  otherwise: 'Begin anew there',
})

async function finishMove(root: string, copy: MovingCopy): Promise<Obstacle | null> {
  const { from, copiedAt } = copy
  if (!isStillIn(from)) {
    return {
      message: `Your workspace isn’t in its former folder any more: ${from}`,
      detail:
        `Only that folder has what was done after ${localMinute(new Date(copiedAt))}, when the workspace was copied ` +
        `to ${root}. If it lies on a drive that isn’t connected, connect the drive and try again.`,
      otherwise: 'Open the copy',
      prepare: () => placeMoved(root, copy),
    }
  }
  try {
    await placeMoved(root, copy)
    return null
  } catch (error) {
    // Its drive went meanwhile. To stay there would delete the copy.
    if (!isStillIn(from)) return finishMove(root, copy)
    return {
      message: `Your workspace could not be moved to ${root}`,
      detail: `${forUser(error, 'workspace: move')} The workspace is whole in its former folder, ${from}.`,
      otherwise: 'Stay in the former folder',
      prepare: () => abandonMove(root, copy),
    }
  }
}

async function finishRestore(root: string): Promise<Obstacle | null> {
  try {
    enterFolder(root)
    const failure = placeRestored(root)
    if (failure) await tellReturned(failure)
    return null
  } catch (error) {
    const detail = forUser(error, 'workspace: restore')
    if (!isFileHeld(error)) return { message: `Your workspace ${root} can’t be opened`, detail }
    const message = 'Another program has files of your workspace open. Close it.'
    const { path = root } = error as NodeJS.ErrnoException
    if (!isRestoring(root)) return { message, detail: `They are in ${path}.` }
    return {
      message,
      detail: `They are in ${path}. Then try again, and the backup takes the place of your workspace.`,
      otherwise: 'Keep the workspace as it was',
      prepare: () => abandonRestore(root),
    }
  }
}

async function ask({ message, detail, otherwise }: Obstacle): Promise<string | undefined> {
  const buttons = [TRY_AGAIN, otherwise, QUIT].filter(label => label !== undefined)
  const { response } = await dialog.showMessageBox({
    type: 'warning',
    message,
    detail,
    buttons,
    defaultId: 0,
    cancelId: buttons.length - 1,
    noLink: true,
  })
  return buttons[response]
}

/** Ends the start. The way out is also written to the terminal, since there may be nobody to ask. */
function quit({ message, detail }: Obstacle): void {
  const isDefault = activeRoot() === DEFAULT_ROOT
  const advice = isDefault ? '' : `To use ${DEFAULT_ROOT} instead, delete ${POINTER_FILE}. `
  console.error(`${message}\n${detail}\n${advice}Then start DuvevOV again.`)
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
