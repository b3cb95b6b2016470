// Runs inside the started application and makes the file system refuse what Windows refuses. A new file can't be
// renamed or removed for a moment, since a virus scanner is reading it. Neither can a file that is open in this
// application or in the test, nor a folder with one. "D:" is a drive, which can't be created.
import fs, { type PathLike, type RmOptions } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { basename, join } from 'node:path'
import { isMainThread } from 'node:worker_threads'

// Threads of the application would otherwise see the real system.
if (!isMainThread) Object.defineProperty(process, 'platform', { value: 'win32' })

const SCANNED_MS = 50
const {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readlinkSync,
  renameSync,
  rmdirSync,
  rmSync,
  unlinkSync,
} = fs
const { mkdir } = fs.promises

function refuse(syscall: string, path: string): never {
  const message = `EPERM: operation not permitted, ${syscall} '${path}'`
  throw Object.assign(new Error(message), { code: 'EPERM', syscall, path })
}

const openFiles = () =>
  [process.pid, process.ppid].flatMap(pid => {
    const folder = `/proc/${pid}/fd`
    return readdirSync(folder).flatMap(name => {
      try {
        return readlinkSync(join(folder, name))
      } catch {
        return []
      }
    })
  })

function isHeld(path: string, open = openFiles()): boolean {
  const found = lstatSync(path, { throwIfNoEntry: false })
  if (found?.isDirectory()) return readdirSync(path).some(name => isHeld(join(path, name), open))
  return found !== undefined && (open.includes(path) || Date.now() - found.birthtimeMs < SCANNED_MS)
}

function expectFree(syscall: string, path: string): void {
  if (isHeld(path)) refuse(syscall, path)
}

/** Removes files one by one. If one can't be removed, those before it are gone. */
function removeAll(path: string): void {
  if (lstatSync(path, { throwIfNoEntry: false })?.isDirectory()) {
    for (const name of readdirSync(path)) removeAll(join(path, name))
    rmdirSync(path)
  } else {
    expectFree('unlink', path)
    rmSync(path, { force: true })
  }
}

const refusing = {
  renameSync(from: PathLike, to: PathLike): void {
    for (const path of [from, to]) expectFree('rename', String(path))
    renameSync(from, to)
  },
  rmSync(path: PathLike, options: RmOptions = {}): void {
    const { maxRetries = 0 } = options
    const recursive = options.recursive && existsSync(path)
    if (!recursive) {
      expectFree('rm', String(path))
      rmSync(path, options)
      return
    }
    for (let tries = 0; ; tries++) {
      try {
        removeAll(String(path))
        return
      } catch (error) {
        if (tries === maxRetries) throw error
        Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 100 * (tries + 1))
      }
    }
  },
  unlinkSync(path: PathLike): void {
    expectFree('unlink', String(path))
    unlinkSync(path)
  },
  mkdirSync(path: PathLike, options?: fs.MakeDirectoryOptions): string | undefined {
    if (basename(String(path)) === 'D:') refuse('mkdir', String(path))
    return mkdirSync(path, options)
  },
}

Object.assign(fs, refusing)
Object.assign(fs.promises, {
  rename: async (from: PathLike, to: PathLike) => refusing.renameSync(from, to),
  rm: async (path: PathLike, options?: RmOptions) => refusing.rmSync(path, options),
  unlink: async (path: PathLike) => refusing.unlinkSync(path),
  mkdir: async (path: PathLike, options?: fs.MakeDirectoryOptions) =>
    basename(String(path)) === 'D:' ? refuse('mkdir', String(path)) : mkdir(path, options),
})
syncBuiltinESMExports()
