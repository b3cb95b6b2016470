import { getControl } from '../../../../shared/index.ts'

/** The titles of the actions that were carried out since the page was loaded. */
const titles = new Map<string, string>()

export function knowTitle(id: string, title: string): void {
  if (title !== id) titles.set(id, title)
}

/** A stored action has only its id, such as "task.read"; a single control has its label. */
export function nameOfAction(id: string): string {
  const known = titles.get(id) ?? getControl(id)?.label
  if (known) return known
  const [subject = '', ...rest] = id.split('.').map(words)
  const deed = rest.join(' ')
  const name = deed && !deed.includes(' ') ? `${deed} ${subject}` : [subject, deed].filter(Boolean).join(': ')
  return name.charAt(0).toUpperCase() + name.slice(1)
}

const words = (part: string) =>
  part
    .replace(/[_-]/g, ' ')
    .replace(/([a-z])([A-Z])/g, '$1 $2')
    .toLowerCase()
