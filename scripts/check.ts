/*
 * Installs the packages, then runs the checks; a failed one gives status 1.
 */
import { checks } from './setup/checks.ts'
import { orExplain } from './setup/command.ts'
import { installPackages } from './setup/packages.ts'

await orExplain(async () => {
  await installPackages()
  if (!(await checks())) process.exitCode = 1
})
