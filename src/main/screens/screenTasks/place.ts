import type { CuAction, ScreenPoint, ScreenRect } from '../../../contract/index.ts'
import { modelToGlobal } from '../../frame/desktopAccess/index.ts'
import { CU_LIMITS } from './limits.ts'
import type { Seen } from './observe.ts'
import type { TargetWindow } from './target.ts'
import type { CuTaskSpec } from './task.ts'

// Where an action goes: only into the window that the model has seen, where it has seen it.

const POINTER_ACTIONS = new Set([
  ...['left_click', 'right_click', 'middle_click', 'double_click', 'triple_click'],
  ...['mouse_move', 'left_click_drag', 'scroll'],
])

type Task = Pick<CuTaskSpec, 'otherWindows'>

/** Where a pointer action goes on the desktop: one point, or both ends of a drag. Empty for other actions. */
export function pointsOf({ type, x, y, x2, y2 }: CuAction, { transform }: Pick<Seen, 'transform'>) {
  if (!POINTER_ACTIONS.has(type) || x === undefined || y === undefined) return []
  const from = modelToGlobal(x, y, transform)
  return x2 === undefined || y2 === undefined ? [from] : [from, modelToGlobal(x2, y2, transform)]
}

/** The first point that lies outside all windows that the task may use. */
export const firstPointOutside = (
  task: Task,
  { windows, transform }: Pick<Seen, 'windows' | 'transform'>,
  points: readonly ScreenPoint[],
): ScreenPoint | undefined =>
  points.find(point => !reaches(displayOf(transform), point) || !windowAt(task, windows, point))

/** Whether an action still meets the windows that the model has seen in that place. */
export function isUnchanged(
  task: Task,
  seen: readonly TargetWindow[],
  now: readonly TargetWindow[],
  points: readonly ScreenPoint[],
): boolean {
  const meets = (windows: readonly TargetWindow[]) =>
    points.length > 0 ? points.map(point => windowAt(task, windows, point)) : [windows[0]]
  const after = meets(now)
  return meets(seen).every((window, index) => isSame(task, window, after[index]))
}

/**
 * An action can change a window's title, so that may differ. But it must not be the title of another window that was
 * open before.
 */
const isSame = ({ otherWindows }: Task, one?: TargetWindow, other?: TargetWindow) =>
  one !== undefined &&
  other !== undefined &&
  (['x', 'y', 'width', 'height'] as const).every(side => one.bounds[side] === other.bounds[side]) &&
  (one.title === other.title || !otherWindows.includes(other.title))

/**
 * The window at a point. The task may use the front one, and those that the application has opened since the task
 * began.
 */
const windowAt = ({ otherWindows }: Task, windows: readonly TargetWindow[], point: ScreenPoint) =>
  windows
    .filter(({ title }, index) => index === 0 || !otherWindows.includes(title))
    .find(({ bounds }) => reaches(bounds, point))

function reaches({ x, y, width, height }: ScreenRect, point: ScreenPoint): boolean {
  const more = CU_LIMITS.COORD_GATE_TOLERANCE_PX
  const isIn = (at: number, from: number, length: number) => at >= from - more && at <= from + length + more
  return isIn(point.x, x, width) && isIn(point.y, y, height)
}

const displayOf = ({ displayOrigin, physicalDims, scaleFactor }: Seen['transform']): ScreenRect => ({
  ...displayOrigin,
  width: physicalDims.width / scaleFactor,
  height: physicalDims.height / scaleFactor,
})
