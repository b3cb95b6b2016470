import { join } from 'node:path'
import { createFile } from '../../../frame/storage/index.ts'

/** Short enough that a number and an extension fit into what file systems allow. */
const LONGEST_NAME = 200

/**
 * Writes a new file into a folder and answers its path. It replaces no other file and can't leave the folder, whatever
 * the name is made of.
 */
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
