import { address } from '../addresses/index.ts'

/** The versions of Google's interface, in the order in which they are tried. */
export const VERSIONS = ['v1beta', 'v1alpha'] as const
export type Version = (typeof VERSIONS)[number]

/** Google takes the key as part of the address, which therefore must never be shown. */
export function googleAddress(
  version: Version,
  path: string,
  key: string,
  query: Readonly<Record<string, string>> = {},
): string {
  return `${address('google-generative')}/${version}/${path}?${new URLSearchParams({ key, ...query })}`
}
