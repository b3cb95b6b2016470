import { activeDispatches } from '../dispatch/index.ts'

/** Work that a restart would interrupt. A subsystem with such work adds here how to tell that it is under way. */
const interruptible: readonly (() => boolean)[] = [() => activeDispatches.size > 0]

export const isAppBusy = (): boolean => interruptible.some(isUnderWay => isUnderWay())
