import { join } from 'node:path'
import { createFile } from '../../storage/index.ts'

/** Leaves room for a number and an extension in what file systems allow. */
const LONGEST_NAME = 200

/** Takes no other file's place and stays in the folder, whatever the name was made of. Answers the path. */
export function writeNewFile(folder: string, name: string, extension: string, text: string): string {
  const stem = name.replace(/[^\w.-]/g, '-').slice(0, LONGEST_NAME)
  for (let copy = 1; ; copy++) {
    const path = join(folder, `${stem}${copy > 1 ? `-${copy}` : ''}${extension}`)
    try {
      createFile(path, text)
      return path
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
}
