import type { FrontmostApp } from '../../contract/index.ts'
import { runAppleScript } from './osascript.ts'

const SEPARATOR = '\u001e'

const SCRIPT = `tell application "System Events"
  set front to first process whose frontmost is true
  set bundleId to ""
  try
    set bundleId to bundle identifier of front
  end try
  return bundleId & (character id 30) & name of front
end tell`

/** The application in front, by its bundle id, or by its name when it has none. */
export async function measureFrontmost(): Promise<FrontmostApp | null> {
  const result = await runAppleScript(SCRIPT)
  if (!result.ok || !result.output.includes(SEPARATOR)) return null
  const [bundleId = '', appName = ''] = result.output.split(SEPARATOR)
  const appId = bundleId || appName
  return appId ? { appId, appName } : null
}
