/*
 * Builds the Markdown of the index notes and of the marker for a deleted agent's folder; it only
 * returns strings, and writeIndexNotes compares and writes the index texts. The top index links to
 * each hub, and a hub links to its agent's files and back to the top. Both sides take a hub's name
 * from hubFileName, or the links would miss the note.
 */
import {
  folded,
  GLOBAL_MEMORY_FILE,
  type StaleVaultFolder,
  TOP_INDEX_FILE,
  VAULT_SUBFOLDER,
  type VaultMappingEntry,
  withoutEnding,
} from './naming.ts'

const EDIT_NOTICE =
  'Written by DuvevOV so these notes form one cluster in the graph. Edit it freely — DuvevOV leaves alone any index it did not write last.'

const OF_AGENTS = ['Soul.md', 'Learn.md', 'Knowledge.md', 'Skills.md', 'Memory.md', 'User.md'].map(folded)

/** The note that links an agent's files, under a name that none of them has. */
export function hubFileName(folderName: string): string {
  const name = `${folderName}.md`
  // A folder named “soul” would give soul.md, which is the same file as Soul.md on a disk that
  // ignores case, so its hub becomes “soul (agent).md”.
  return OF_AGENTS.includes(folded(name)) ? `${folderName} (agent).md` : name
}

export const buildAgentHub = (folderName: string, files: readonly string[]): string =>
  [
    `# ${folderName}`,
    '',
    EDIT_NOTICE,
    '',
    ...files.map(withoutEnding).map(name => `- ${link([folderName, name], name)}`),
    '',
    `Part of ${link([withoutEnding(TOP_INDEX_FILE)], VAULT_SUBFOLDER)}`,
    '',
  ].join('\n')

export function buildTopIndex(entries: readonly VaultMappingEntry[], hasGlobalMemory: boolean): string {
  const agents = entries.map(
    ({ folderName }) => `- ${link([folderName, withoutEnding(hubFileName(folderName))], folderName)}`,
  )
  const shared = withoutEnding(GLOBAL_MEMORY_FILE)
  return [
    `# ${VAULT_SUBFOLDER}`,
    '',
    EDIT_NOTICE,
    '',
    '## Agents',
    '',
    ...(agents.length > 0 ? agents : ['_No agents yet._']),
    ...(hasGlobalMemory ? ['', '## Shared', '', `- ${link([shared], shared)}`] : []),
    '',
  ].join('\n')
}

export const staleMarkerContent = ({ agentName, deletedAt }: StaleVaultFolder): string =>
  [
    '# This agent was deleted',
    '',
    `**${agentName}** was deleted from DuvevOV on ${deletedAt}.`,
    '',
    'This folder is left exactly as it was — nothing in it was touched or removed — but DuvevOV will not sync into it again, even if you create a new agent with the same name.',
    '',
    'Delete this folder yourself in Obsidian if you want the name free for reuse.',
  ].join('\n')

/**
 * Paths start at the vault's root, since several agents have files of the same name: Ada's Soul
 * becomes [[DuvevOV/Ada/Soul|Soul]].
 */
const link = (path: readonly string[], shown: string) =>
  `[[${[VAULT_SUBFOLDER, ...path].join('/')}|${shown}]]`
