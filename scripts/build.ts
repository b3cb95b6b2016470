/*
 * Builds the application afresh, even when nothing has changed since the last build.
 */
import { build } from './setup/build.ts'
import { orExplain } from './setup/command.ts'
import { installPackages } from './setup/packages.ts'

await orExplain(async () => {
  await installPackages()
  await build()
})
