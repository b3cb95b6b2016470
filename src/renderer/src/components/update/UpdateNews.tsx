import { createContext, type ReactNode, useContext, useEffect, useState } from 'react'
import type { UpdateAvailableInfo } from '../../../../contract/index.ts'

interface News {
  /** A newer version that hasn't been downloaded yet. */
  readonly offered: UpdateAvailableInfo | null
  /** The version that a restart will install. */
  readonly ready: string | null
}

const NewsContext = createContext<News>({ offered: null, ready: null })

export const useUpdateNews = () => useContext(NewsContext)

/**
 * Keeps the updater's news for the whole page. The updater tells them only once, often while a gate still covers the
 * title bar.
 */
export function UpdateNews({ children }: { children: ReactNode }) {
  const [offered, setOffered] = useState<News['offered']>(null)
  const [ready, setReady] = useState<News['ready']>(null)

  useEffect(() => {
    const endOffers = window.tavik.update.onAvailable(setOffered)
    const endReady = window.tavik.update.onReady(({ version }) => {
      setOffered(null)
      setReady(version)
    })
    return () => {
      endOffers()
      endReady()
    }
  }, [])

  return <NewsContext value={{ offered, ready }}>{children}</NewsContext>
}
