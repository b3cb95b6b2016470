import { readFileSync } from 'node:fs'
import { availableParallelism } from 'node:os'
import { resolve } from 'node:path'
import react from '@vitejs/plugin-react'
import { defineConfig } from 'vitest/config'
import { describeContract } from './scripts/setup/contract.ts'

describeContract()

const { version } = JSON.parse(readFileSync('package.json', 'utf8'))
const define = { __APP_VERSION__: JSON.stringify(version) }

/** A busy machine is no fault: what is waited for may take its time. */
const expectPatiently = { poll: { timeout: 20_000 } }

/** Units and pages are tested in one zone, wherever that is done. Tests about zones set their own. */
const env = { TZ: 'UTC' }

/**
 * Threads that load TypeScript run WebAssembly, unlike those of the built application. Node 24 now and then crashes when
 * it frees such code of one thread while another starts, so the tests' processes keep it.
 */
const execArgv = ['--no-wasm-code-gc']

export default defineConfig({
  test: {
    silent: 'passed-only',
    projects: [
      {
        define,
        test: {
          name: 'units',
          env,
          execArgv,
          testTimeout: 60_000,
          hookTimeout: 60_000,
          expect: expectPatiently,
          include: ['src/**/*.test.ts', 'scripts/**/*.test.ts'],
          exclude: ['src/renderer/**'],
          environment: 'node',
          // No unit's test may reach the developer's own workspace, nor open a window.
          setupFiles: ['src/main/frame/storage/testingHome.ts', 'test/eachTest.ts'],
          alias: [{ find: /^electron$/, replacement: resolve('test/electron.ts') }],
        },
      },
      {
        define,
        plugins: [react()],
        test: {
          name: 'pages',
          env,
          testTimeout: 60_000,
          hookTimeout: 60_000,
          expect: expectPatiently,
          include: ['src/renderer/**/*.test.{ts,tsx}'],
          environment: 'jsdom',
        },
      },
      {
        define,
        test: {
          name: 'application',
          execArgv,
          include: ['test/**/*.test.ts'],
          setupFiles: ['test/eachTest.ts'],
          // After the quick ones. Each file starts applications of its own, and their browsers are heavy.
          sequence: { groupOrder: 1 },
          maxWorkers: Math.max(3, Math.floor(availableParallelism() / 2)),
          testTimeout: 300_000,
          hookTimeout: 120_000,
          expect: expectPatiently,
        },
      },
    ],
  },
})
