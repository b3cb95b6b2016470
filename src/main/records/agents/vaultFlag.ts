let isDirty = false

/** Says that agent files have changed since the notes vault last took them. */
export function markVaultDirty(): void {
  isDirty = true
}

/** Whether agent files have changed since this was last asked. */
export function takeVaultDirty(): boolean {
  const wasDirty = isDirty
  isDirty = false
  return wasDirty
}
