let ready = false

export const isReady = (): boolean => ready
export const becomeReady = (): void => {
  ready = true
}

/** Throws if the application isn't ready yet. Much of Electron can only be used after that. */
export function requireReady(refusal: string): void {
  if (!ready) throw new Error(refusal)
}
