import { app } from 'electron'
import { isInside } from './realPathInside.ts'

/** Whether the program itself lies in this folder, and goes where the folder goes. */
export const holdsProgram = (folder: string): boolean => isInside(app.getAppPath(), folder)

/** Whether this folder lies among the program's files, which the next version of it replaces. */
export const isInProgram = (folder: string): boolean => isInside(folder, app.getAppPath())
