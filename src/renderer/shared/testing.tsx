import { act, type ReactNode } from 'react'
import { createRoot } from 'react-dom/client'
import { afterEach } from 'vitest'

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true })
const mounted: (() => Promise<void>)[] = []

/** Puts a view on a page of its own, which the end of the test takes away. */
export async function render(view: ReactNode) {
  const page = document.body.appendChild(document.createElement('div'))
  const root = createRoot(page)
  const rerender = (next: ReactNode) => act(async () => root.render(next))
  const unmount = () => act(async () => root.unmount())
  mounted.push(() => unmount().then(() => page.remove()))
  await rerender(view)
  return { page, rerender, unmount }
}

/** Runs a hook in a view of its own; `seen` holds what it answered, render by render. */
export async function renderHook<Input, T>(use: (input: Input) => T, input: NoInfer<Input>) {
  const seen: T[] = []
  const { rerender, unmount } = await render(<Hooked use={use} input={input} seen={seen} />)
  return {
    seen,
    now: () => seen.at(-1) as T,
    rerender: (next: Input) => rerender(<Hooked use={use} input={next} seen={seen} />),
    unmount,
  }
}

function Hooked<Input, T>({ use, input, seen }: { use: (input: Input) => T; input: Input; seen: T[] }) {
  seen.push(use(input))
  return null
}

afterEach(async () => {
  for (const leave of mounted.splice(0)) await leave()
})
