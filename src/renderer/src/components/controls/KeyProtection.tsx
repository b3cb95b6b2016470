import { useRequest } from '../../../shared/index.ts'

/** What protects keys and credentials on this system, as a part of a sentence. */
export function KeyProtection() {
  const { value = 'encrypted' } = useRequest(() => window.tavik.providers.keyProtection())
  return <>{value}</>
}
