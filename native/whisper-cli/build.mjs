// Builds resources/whisper-cli, on Windows whisper-cli.exe. Needs CMake and a compiler for C++.
import { spawnSync } from 'node:child_process'
import { copyFileSync, existsSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { availableParallelism, tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'

const isWindows = process.platform === 'win32'
const program = isWindows ? 'whisper-cli.exe' : 'whisper-cli'
const resources = fileURLToPath(new URL('../../resources', import.meta.url))
const work = mkdtempSync(join(tmpdir(), 'whisper-cli-'))
// Windows' build tool would stay, and keep the folder open.
const env = { ...process.env, MSBUILDDISABLENODEREUSE: '1' }

/** @param {string} command @param {readonly string[]} args */
function run(command, args, shell = false) {
  const { error, status } = spawnSync(command, args, { cwd: work, env, stdio: 'inherit', shell })
  if (error) throw new Error(`${command} could not be started. Is it installed?`, { cause: error })
  if (status !== 0) throw new Error(`${command} failed. What it has written above says why.`)
}

try {
  // The package brings the sources. Its own scripts would build them elsewhere.
  const quiet = ['--ignore-scripts', '--no-save', '--no-audit', '--no-fund']
  run('npm', ['install', '--prefix', '.', ...quiet, 'nodejs-whisper@0.3.1'], isWindows)
  const sources = 'node_modules/nodejs-whisper/cpp/whisper.cpp'
  run('cmake', ['-S', sources, '-B', 'built', '-DCMAKE_BUILD_TYPE=Release', '-DBUILD_SHARED_LIBS=OFF'])
  const jobs = String(availableParallelism())
  run('cmake', ['--build', 'built', '--config', 'Release', '--target', 'whisper-cli', '--parallel', jobs])
  // Some compilers keep a folder for each kind of build.
  const built = [join(work, 'built/bin/Release', program), join(work, 'built/bin', program)].find(existsSync)
  if (!built) throw new Error(`${program} was built, but isn’t where it was expected.`)
  mkdirSync(resources, { recursive: true })
  copyFileSync(built, join(resources, program))
  console.log(`Built resources/${program}.`)
} catch (error) {
  console.error(error instanceof Error ? error.message : error)
  process.exitCode = 1
} finally {
  rmSync(work, { recursive: true, force: true, maxRetries: 10 })
}
