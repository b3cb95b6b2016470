import { useState } from 'react'
import { isDriven, useLatest } from '../../../shared/index.ts'
import type { Palette } from '../../palette.ts'
import { useOrganisation } from './useOrganisation.ts'

export interface SwitcherProps {
  /** The id of the active project; null for work without one. */
  activeProjectId: string | null
  onContextChange(projectId: string | null): void
}

/** These are answers for the chief. Without one, it would take its press for a success. */
const NAMELESS = { ok: false, error: 'Enter a name first.' } as const
const BUSY = { ok: false, error: 'Another change is still being stored. Try again in a moment.' } as const

/** The user's name for a new entry, and the one that the chief has filled in meanwhile. */
interface Names {
  readonly users: string
  readonly chiefs: string | null
}
const NO_NAMES: Names = { users: '', chiefs: null }
const withoutChiefs = ({ users }: Names): Names => ({ users, chiefs: null })

export type Switcher = ReturnType<typeof useSwitcher>

export type OpenSwitcher = Switcher & { readonly lists: NonNullable<Switcher['lists']> }

export interface PartProps {
  switcher: OpenSwitcher
  C: Pick<Palette, 'accent'>
}

/**
 * The state of the list and its forms. If the user closes it, a name that they have begun is kept for the next time.
 */
export function useSwitcher({ activeProjectId, onContextChange }: SwitcherProps) {
  const organisation = useOrganisation()
  const [open, setShown] = useState(false)
  const [showNewClient, setShowNewClient] = useState(false)
  /** The form for a new project is open: "personal", or the id of the client who gets the project. */
  const [showNewProject, setShowNewProject] = useState<string | null>(null)
  const [names, setNames] = useState(NO_NAMES)
  const [editing, setEditing] = useState<{ readonly id: string; readonly name: string } | null>(null)
  const [showArchived, setShowArchived] = useState(false)
  const active = useLatest(activeProjectId)

  const newName = names.chiefs ?? names.users
  const setNewName = (typed: string) => {
    const isChiefs = isDriven()
    setNames(({ users }) => (isChiefs ? { users, chiefs: typed } : { users: typed, chiefs: null }))
  }
  const endName = () => setNames(last => (last.chiefs === null ? NO_NAMES : withoutChiefs(last)))

  /** Opens or closes the list. Its forms are closed with it. */
  function setOpen(isOpen: boolean) {
    setShown(isOpen)
    if (isOpen) return void organisation.readLists()
    setShowNewClient(false)
    setShowNewProject(null)
    setEditing(null)
    setNames(withoutChiefs)
  }

  async function choose(projectId: string | null) {
    const before = activeProjectId
    onContextChange(projectId)
    setOpen(false)
    const answer = await organisation.activate(projectId)
    if (!answer.ok && active.current === projectId) {
      onContextChange(before)
      setOpen(true)
    }
    return answer
  }

  async function addClient() {
    const name = newName.trim()
    if (!name) return NAMELESS
    if (organisation.isCreating) return BUSY
    const answer = await organisation.createClient(name)
    if (answer.ok) {
      endName()
      setShowNewClient(false)
    }
    return answer
  }

  async function addProject(clientId: string | null) {
    const name = newName.trim()
    if (!name) return NAMELESS
    if (organisation.isCreating) return BUSY
    const answer = await organisation.createProject(name, clientId)
    if (!answer.ok) return answer
    endName()
    setShowNewProject(null)
    return answer.project ? choose(answer.project.id) : answer
  }

  async function rename() {
    const name = editing?.name.trim()
    setEditing(null)
    return editing && name ? organisation.renameProject(editing.id, name) : NAMELESS
  }

  return {
    ...organisation,
    activeProjectId,
    open,
    setOpen,
    showNewClient,
    setShowNewClient,
    showNewProject,
    setShowNewProject,
    newName,
    setNewName,
    editing,
    setEditing,
    showArchived,
    setShowArchived,
    choose,
    addClient,
    addProject,
    rename,
  }
}
