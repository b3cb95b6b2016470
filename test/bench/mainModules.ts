import { resolve } from 'node:path'
import { createServer } from 'vite'
import type { Home } from '../home.ts'

/**
 * The main process's own modules in this process, for what a figure measures without a window. They keep their data in
 * this home folder. `load` is given the file's path under src/main.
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
    (await server.ssrLoadModule(resolve('src/main', file))) as Module
  const before = { ...process.env }
  Object.assign(process.env, home.environment)
  const { initWorkspace, runMigrations } =
    await load<typeof import('../../src/main/storage/index.ts')>('storage/index.ts')
  for (const name of Object.keys(home.environment)) {
    if (before[name] === undefined) delete process.env[name]
    else process.env[name] = before[name]
  }
  runMigrations()
  initWorkspace()
  return { load, end: () => server.close() }
}
