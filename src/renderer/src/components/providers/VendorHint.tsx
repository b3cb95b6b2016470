/*
 * Shows one of three hints, depending on whether the vendor has a start page and whether it runs
 * on this computer.
 */
import styles from './VendorHint.module.css'
import type { VendorChoice } from './vendors.ts'

/** Tells users where to get a key or, for a vendor on this computer, a model. */
export function VendorHint({ vendor }: { vendor: VendorChoice }) {
  const { name, start, firstModel } = vendor
  const page = start && (
    <a href={start} target="_blank" rel="noreferrer">
      {start.replace(/https:\/\/(www\.)?/, '')}
    </a>
  )
  return (
    <p className={`second ${styles.hint}`}>
      {!page && 'Whoever runs the server has its address and key. One on this computer needs no key.'}
      {page && vendor.local && (
        <>
          {name} runs models on this computer, free and without a key. Get it at {page}, then {firstModel}.
        </>
      )}
      {page && !vendor.local && (
        <>
          With a key, agents use your {name} account, which may cost money. Get one at {page}. Ollama, on this
          computer, needs none.
        </>
      )}
    </p>
  )
}
