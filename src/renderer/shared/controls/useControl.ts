import { useLayoutEffect } from 'react'
import { useLatest } from '../useLatest.ts'
import { type RegisteredControl, registerControl, unregisterControl } from './registry.ts'

export interface ControlProps {
  /** The control id; the chief's capabilities know the control by it. */
  regId: string
  surface?: string
  label?: string
}

type Described = Pick<RegisteredControl, 'surface' | 'kind' | 'label'> & { readonly id: string | undefined }
type Driven = Pick<RegisteredControl, 'invoke' | 'readState' | 'getEl'>

/**
 * Keeps a component in the registry while it is mounted; one without an id stays out. A change of the
 * description or of `content` registers it anew, a change of what drives it does not.
 */
export function useControl({ id, surface, kind, label }: Described, driven: Driven, content?: unknown): void {
  const latest = useLatest(driven)
  // biome-ignore lint/correctness/useExhaustiveDependencies: new content renews the registration
  useLayoutEffect(() => {
    if (id === undefined) return
    const control: RegisteredControl = {
      id,
      surface,
      kind,
      label,
      invoke: input => latest.current.invoke(input),
      readState: () => latest.current.readState(),
      getEl: () => latest.current.getEl(),
    }
    registerControl(control)
    return () => unregisterControl(id, control)
  }, [id, surface, kind, label, content, latest])
}
