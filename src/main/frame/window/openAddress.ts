import { shell } from 'electron'

const OPENABLE = ['http:', 'https:', 'mailto:']

/**
 * Opens an address in the system's own program for it. Only a few kinds are allowed, since others could start anything.
 */
export function openAddress(address: string): void {
  if (!URL.canParse(address) || !OPENABLE.includes(new URL(address).protocol)) {
    console.warn('[Window] address not opened, only http, https and mailto are:', address.slice(0, 200))
    return
  }
  shell
    .openExternal(address)
    .catch(error => console.warn('[Window] the system did not open the address:', error))
}
