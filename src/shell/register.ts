import { enableCompileCache, registerHooks } from 'node:module'

enableCompileCache()

const served = new URL('./electron.ts', import.meta.url).href
const names = new Set(['electron', 'electron/main', 'electron/common'])

registerHooks({
  resolve: (specifier, context, next) =>
    names.has(specifier)
      ? { url: served, shortCircuit: true, format: 'module-typescript' }
      : next(specifier, context),
})

const { warmUp } = await import('./runtime.ts')

// The shell has looked at the real system by now; from here on the application sees the one it is told.
const platform = process.env.DUVEVOV_PLATFORM
if (platform) Object.defineProperty(process, 'platform', { value: platform })

warmUp()
