const HINTS: Readonly<Record<string, string>> = {
  'Soul.md': 'Persona and boundaries. This file is user-authored — you are its author.',
  'Knowledge.md': 'What the agent knows. Written by you, or promoted by HR from what it learned.',
  'Skills.md':
    'Capabilities it has demonstrably mastered. HR authors these; every entry needs your acknowledgment.',
  'Learn.md': 'An append-only log of mistakes and their resolutions. HR writes here.',
  'Memory.md': 'A log of what this agent did. Written by this agent only.',
}

/** This file isn't one of those that the user writes. */
const USER_HINT = 'What Kaelo has noted about you. It writes this file itself.'

/** The files that users can edit, in the order of their tabs. */
export const editableFiles = () => Object.keys(HINTS)

export const fileHint = (file: string) => HINTS[file] ?? USER_HINT

/** A text as a field has it. Fields have only one kind of line end. */
export const asTyped = (text: string) => text.replaceAll('\r\n', '\n')

/** The text with the line ends that its file has. */
export const asOnDisk = (text: string, saved: string | null) =>
  saved?.includes('\r\n') ? text.replaceAll('\n', '\r\n') : text

export const isDirty = (saved: string, edited: string) => asTyped(saved) !== edited
