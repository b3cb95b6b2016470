let isDirty = false

/** Says that agent files have changed since the notes vault last took them. */
export function markVaultDirty(): void {
  isDirty = true
}

/** Whether they have; the next call starts anew. */
export function takeVaultDirty(): boolean {
  const wasDirty = isDirty
  isDirty = false
  return wasDirty
}
