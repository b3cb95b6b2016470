let ready = false

export const isReady = (): boolean => ready
export const becomeReady = (): void => {
  ready = true
}

/** Much of Electron is there only from then on. */
export function requireReady(refusal: string): void {
  if (!ready) throw new Error(refusal)
}
