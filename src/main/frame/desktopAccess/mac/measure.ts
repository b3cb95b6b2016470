/*
 * Asks System Events about the application in front, its front window, the focused element and
 * open dialogs. Each function gives the body of a script to `ask`, which wraps and runs it and
 * splits the reply into fields. The scripts read optional attributes inside `try` blocks, so that
 * one missing attribute leaves a default and doesn't cost the whole reply. A script that fails
 * shows up as null or as `supported: false`.
 */
import type { FocusedElement, FrontmostApp, KeyWindowInfo, ModalState } from '../../../../contract/index.ts'
import { runAppleScript, type ScriptFailure } from '../osascript.ts'

// Names in these scripts begin with "tvk", since plain words such as "front" and "title" already have a meaning there.

const SEPARATOR = '\u001e'

/** Asks System Events. Answers the fields of its reply, or null if there is none. */
async function ask(body: string, onFailure = (_why: ScriptFailure) => {}): Promise<readonly string[] | null> {
  // Character 30 is U+001E, the same as `SEPARATOR`. The two have to stay equal, or a reply would
  // arrive as a single field.
  const script = `set tvkSep to character id 30\ntell application "System Events"\n${body}\nend tell`
  const result = await runAppleScript(script)
  if (!result.ok) onFailure(result)
  // An empty reply also becomes null, but `onFailure` hears only of scripts that failed.
  return result.ok && result.output ? result.output.split(SEPARATOR) : null
}

/**
 * Leaves the front process in `tvkFront` and its bundle id in `tvkId`, for the scripts that begin
 * with this. Reading `missing value` raises no error, so the `try` doesn't catch it and it is
 * replaced afterwards.
 */
const FRONT = `set tvkFront to first process whose frontmost is true
set tvkId to ""
try
  set tvkId to bundle identifier of tvkFront
end try
if tvkId is missing value then set tvkId to ""`

export async function measureFrontmost(
  onFailure?: (why: ScriptFailure) => void,
): Promise<FrontmostApp | null> {
  const [bundleId = '', appName = ''] =
    (await ask(`${FRONT}\nreturn tvkId & tvkSep & name of tvkFront`, onFailure)) ?? []
  // A process without a bundle id goes by its name. Without a reply both are empty, and the answer
  // is null.
  const appId = bundleId || appName
  return appId ? { appId, appName } : null
}

export async function measureKeyWindow(): Promise<KeyWindowInfo | null> {
  const fields = await ask(`${FRONT}
set tvkTitle to ""
try
  set tvkTitle to name of front window of tvkFront
end try
if tvkTitle is missing value then set tvkTitle to ""
return tvkId & tvkSep & tvkTitle`)
  if (!fields || fields.length < 2) return null
  // A title may itself contain the separator, so everything after the first field is joined again.
  // A window without a title still gives two fields, the second one empty.
  const [appId = '', ...title] = fields
  return { appId, title: title.join(SEPARATOR) }
}

export async function measureFocusedElement(): Promise<FocusedElement> {
  const fields = await ask(`set tvkFront to first process whose frontmost is true
try
  set tvkElement to value of attribute "AXFocusedUIElement" of tvkFront
  if tvkElement is missing value then return "UNSUPPORTED"
on error
  return "UNSUPPORTED"
end try
set tvkRole to ""
try
  set tvkRole to value of attribute "AXRole" of tvkElement as text
end try
set tvkSettable to "false"
try
  if settable of attribute "AXValue" of tvkElement then set tvkSettable to "true"
end try
set tvkValue to ""
try
  set tvkValue to value of attribute "AXValue" of tvkElement as text
end try
return tvkRole & tvkSep & tvkSettable & tvkSep & tvkValue`)
  // "UNSUPPORTED" is a single field, so it ends here together with failed scripts.
  if (!fields || fields.length < 3) return { supported: false }
  const [role = '', settable, ...value] = fields
  return { supported: true, role, settable: settable === 'true', value: value.join(SEPARATOR) }
}

/** Whether an application shows a dialog that has to be answered first. Its id has to be safe in a script. */
export async function measureModalState(appId: string): Promise<ModalState> {
  const fields = await ask(`set tvkApps to every process whose bundle identifier is "${appId}"
if tvkApps is {} then return "NOPROC"
if (count of windows of item 1 of tvkApps) is 0 then return "NOWIN"
set tvkWindow to front window of item 1 of tvkApps
set tvkSheets to 0
try
  set tvkSheets to count of sheets of tvkWindow
end try
set tvkRole to ""
try
  set tvkRole to value of attribute "AXRole" of tvkWindow as text
end try
set tvkSubrole to ""
try
  set tvkSubrole to value of attribute "AXSubrole" of tvkWindow as text
end try
return (tvkSheets as text) & tvkSep & tvkRole & tvkSep & tvkSubrole`)
  // `modal` is false here too, so it says something only where `supported` is true.
  if (!fields) return { supported: false, modal: false, detail: 'measurement failed' }
  if (fields[0] === 'NOPROC') return { supported: false, modal: false, detail: 'target process not running' }
  if (fields[0] === 'NOWIN') return { supported: true, modal: false, detail: 'target has no front window' }
  const sheets = Number.parseInt(fields[0] ?? '', 10) || 0
  const [, role = '', subrole = ''] = fields
  // One sign is enough: a reply of 0, AXWindow and AXDialog is modal by its subrole, and 1,
  // AXWindow and AXStandardWindow by its sheet.
  const modal = sheets > 0 || role === 'AXSheet' || subrole.includes('Dialog')
  return { supported: true, modal, detail: `sheets=${sheets} role=${role} subrole=${subrole || '(none)'}` }
}
