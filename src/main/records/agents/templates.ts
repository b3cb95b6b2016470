type Template = (name: string) => string

const soul: Template = name => `# Soul — ${name}

Persona, values, behavioral boundaries, communication style, and global security rules for this agent.
This file is user-authored only. Any agent-proposed change requires explicit user confirmation.
`

const learn: Template = name => `# Learn Log — ${name}

Append-only log of mistakes and their resolutions.
Format: each entry starts with a --- separator, timestamp, what went wrong, and resolution.
`

const knowledge: Template = name => `# Knowledge — ${name}

Long-form patterns promoted from Learn.md once a mistake+solution pattern is established.
Promotion requires trust-mode confirmation (Autonomous: self-promote; Supervised/Semi: user confirms).
`

const skills: Template = name => `# Skills — ${name}

Capabilities this agent has demonstrably mastered.
Every entry requires explicit user acknowledgment regardless of trust mode.
`

const memory: Template = name => `# Memory — ${name}

Chronological log of actions taken and the human's remarks. Written by this agent only.
`

/** The files of every agent, in the order in which they are made. */
export const FILE_TEMPLATES: ReadonlyMap<string, Template> = new Map([
  ['Soul.md', soul],
  ['Learn.md', learn],
  ['Knowledge.md', knowledge],
  ['Skills.md', skills],
  ['Memory.md', memory],
])

/**
 * The heading under which the HR agent notes skills that the user has acknowledged. It adds the heading to the file.
 */
export const SKILLS_SECTION = '## Acknowledged skills'

/** Files that can be changed, but never deleted. */
export const PROTECTED_FILES: readonly string[] = [...FILE_TEMPLATES.keys()]

/** The file in which the chief notes what it knows about its user. */
export const USER_FILE = 'User.md'

export const userTemplate: Template = name => `# User — ${name}

Written by ${name} only, from direct observation during conversations. Never filled by interrogation.

## Facts
<!-- Things the user has directly stated or clearly demonstrated -->

## Inferences
<!-- Patterns ${name} has inferred — always labeled as inferred, not confirmed -->
`

export const GLOBAL_MEMORY_TEMPLATE = `# Global Memory

Synthesized by the Memory Manager Agent across all agent Memory.md files.
`

export function scaffoldTemplateFor(filename: string, name: string): string | null {
  return FILE_TEMPLATES.get(filename)?.(name) ?? null
}

/** A file's heading up to the agent's name. */
export function scaffoldHeaderPrefix(filename: string): string | null {
  const template = FILE_TEMPLATES.get(filename)
  if (!template) return null
  const [one, other] = [template('a'), template('b')]
  let length = 0
  while (one[length] === other[length]) length++
  return one.slice(0, length)
}
