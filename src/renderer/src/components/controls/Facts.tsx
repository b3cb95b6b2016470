import { Fragment } from 'react'

interface FactsProps {
  /** What isn't known is left out. */
  of: readonly (string | null | undefined)[]
}

/** Names and figures in one line, each of which keeps the direction of its letters to itself. */
export function Facts({ of }: FactsProps) {
  return of.filter(Boolean).map((fact, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: a fact has no other identity than its place
    <Fragment key={index}>
      {index > 0 && ' · '}
      <bdi>{fact}</bdi>
    </Fragment>
  ))
}
