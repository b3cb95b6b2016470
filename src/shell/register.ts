import childProcess, { type ForkOptions } from 'node:child_process'
import { enableCompileCache, registerHooks, syncBuiltinESMExports } from 'node:module'
import { fileURLToPath } from 'node:url'
import './addons.ts'

// In the system's folder for such files, other users of the computer could put code of their own.
enableCompileCache(fileURLToPath(new URL('../../node_modules/.cache/node', import.meta.url)))

const served = new URL('./electron.ts', import.meta.url).href
const names = new Set(['electron', 'electron/main', 'electron/common'])

registerHooks({
  resolve: (specifier, context, next) =>
    names.has(specifier)
      ? { url: served, shortCircuit: true, format: 'module-typescript' }
      : next(specifier, context),
})

// Processes that the application forks also run in Electron, so they get the same treatment here.
const { fork } = childProcess
const addons = new URL('./addons.ts', import.meta.url).href
childProcess.fork = (path: string | URL, ...rest: unknown[]) => {
  const [args, options = {}] = (Array.isArray(rest[0]) ? rest : [[], rest[0]]) as [string[], ForkOptions?]
  return fork(path, args, { ...options, execArgv: ['--import', addons, ...(options.execArgv ?? [])] })
}
syncBuiltinESMExports()

const { warmUp } = await import('./runtime.ts')

// The shell has read the real system by now. From here on, the application sees the one that tests have chosen.
const platform = process.env.DUVEVOV_PLATFORM
if (platform) Object.defineProperty(process, 'platform', { value: platform })

warmUp()
