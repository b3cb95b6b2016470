/*
 * Lets Biome rewrite the files in place, and passes on its status.
 */
import { orExplain, run } from './setup/command.ts'
import { installPackages } from './setup/packages.ts'

await orExplain(async () => {
  await installPackages()
  process.exitCode = await run(process.execPath, [
    'node_modules/@biomejs/biome/bin/biome',
    'check',
    '--write',
  ])
})
