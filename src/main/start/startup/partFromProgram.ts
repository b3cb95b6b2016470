/*
 * Finds out whether the program's folder and the workspace overlap, and words the instructions for
 * the user. Two checks with `isInside`, one in each direction, tell the cases apart; undefined
 * means that the folders lie apart. The code only looks and answers with text: it moves nothing
 * itself.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { ARRIVAL, DATABASE_FILE } from '../../frame/fileWork/index.ts'
import { isInside } from '../../frame/storage/realPathInside.ts'

const KEPT = ['workspace', 'memory', 'config', ARRIVAL]

/**
 * How to part the program from the user's work, where one lies in the other. On macOS and Windows, a program in
 * “duvevov” does: letter case doesn't tell folders apart there.
 */
export function partFromProgram(root: string, program: string): string | undefined {
  // With root `/w` and program `/w/app`, only `isAround` is true. With root `/p/w` and program
  // `/p`, only `isWithin` is. If both are true, it is one and the same folder.
  const [isAround, isWithin] = [isInside(program, root), isInside(root, program)]
  if (!isAround && !isWithin) return undefined
  const apart = `${root}-program`
  const start = `Then start DuvevOV in ${apart}.`
  if (!isWithin) {
    return (
      `DuvevOV’s program lies in ${program}, inside your workspace ${root}. Restoring a backup would take it away. ` +
      `Move that folder out of the workspace, and call it ${apart}. ${start}`
    )
  }
  if (!isAround) {
    return (
      `Your workspace ${root} lies among the files of DuvevOV’s program, in ${program}. A new version of the program ` +
      `would delete your work. Move all the program’s files, but not ${root}, to a new folder ${apart}. ${start}`
    )
  }
  const same = `DuvevOV’s program lies in ${program}, the very folder that is for your work. A new version of the program would delete your work.`
  // Without a database file there, the user isn't asked to move anything back, and renaming is
  // enough.
  if (!existsSync(join(root, DATABASE_FILE))) return `${same} Rename that folder to ${apart}. ${start}`
  const kept = KEPT.filter(name => existsSync(join(root, name))).join(', ')
  return (
    `${same} Nothing was changed. Rename that folder to ${apart}, make a new folder ${root}, and move these from the ` +
    `first into the second: ${kept}. ${start}`
  )
}
