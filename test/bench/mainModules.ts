import { globSync } from 'node:fs'
import { resolve } from 'node:path'
import { createServer } from 'vite'
import type { Home } from '../home.ts'

/**
 * Loads modules of the main process into this process, for figures that need no window. Their data is stored in this
 * home folder. `load` gets a file's path below its quarter.
 */
export async function mainModules(home: Home) {
  const server = await createServer({
    configFile: false,
    logLevel: 'error',
    define: { __APP_VERSION__: '"0.0.0"' },
    server: { middlewareMode: true, ws: false, watch: null },
    resolve: { alias: { electron: resolve('test/electron.ts') } },
  })
  const load = async <Module>(file: string) =>
    (await server.ssrLoadModule(resolve(String(globSync(`src/main/*/${file}`)[0])))) as Module
  const before = { ...process.env }
  Object.assign(process.env, home.environment)
  const { initWorkspace, runMigrations } =
    await load<typeof import('../../src/main/frame/storage/index.ts')>('storage/index.ts')
  for (const name of Object.keys(home.environment)) {
    if (before[name] === undefined) delete process.env[name]
    else process.env[name] = before[name]
  }
  runMigrations()
  initWorkspace()
  return { load, end: () => server.close() }
}
