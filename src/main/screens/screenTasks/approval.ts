import { type BrowserWindow, screen } from 'electron'
import { isLongStep } from '../../../contract/computerUse.ts'
import type { ApprovalDecision, CuQuestion, ScreenRect } from '../../../contract/index.ts'
import { centreOf, holdShortcut, releaseShortcut } from '../../frame/desktopAccess/index.ts'
import { onReportWithWindow } from '../../frame/messages/index.ts'
import { openFloatingWindow, reviveOnce, showElsewhere } from '../../frame/window/index.ts'
import { registerEphemeral, removeEphemeral } from '../../records/approvals/index.ts'
import { actionInWords } from './inWords.ts'
import type { ApprovalPayload } from './types.ts'

// The question stands beside the window that a task works on, and never takes the keys away from it.

const WIDTH = 300
/**
 * The question's window grows with its text, from the first height up to the second, and by the third where it has a
 * picture.
 */
const HEIGHT = 150
const MOST_HEIGHT = 420
const PICTURE_HEIGHT = 102
const MARGIN = 16

const SHORTCUTS = {
  approve: { keys: 'CommandOrControl+Shift+Return', mac: '⌘⇧⏎', others: 'Ctrl+Shift+Enter' },
  decline: { keys: 'CommandOrControl+Shift+Escape', mac: '⌘⇧⎋', others: 'Ctrl+Shift+Esc' },
} as const

interface Pending {
  readonly window: BrowserWindow
  settle(decision: ApprovalDecision): void
}

let pending: Pending | null = null

/** An open question is settled as "cancelled". */
export const closeApproval = (): void => pending?.settle('cancelled')

export function registerApprovalAnswers(): void {
  onReportWithWindow('cu:approvalDecision', (window, decision) => {
    if (window && window === pending?.window) pending.settle(decision)
  })
}

/** Asks the user, and waits for as long as they take. `target` is the window on which the task works. */
export function showApproval(
  payload: ApprovalPayload,
  target: ScreenRect,
): { readonly decision: Promise<ApprovalDecision>; readonly displayId: number } {
  closeApproval()
  const { promise: decision, resolve } = Promise.withResolvers<ApprovalDecision>()
  const shortcuts = holdShortcuts()
  const question = questionFrom(payload, shortcuts)
  const { displayId, ...place } = placement(target, heightOf(question))
  const options = { title: 'Kaelo asks', hasShadow: true, ...place }
  const window = openFloatingWindow(
    { page: 'beside/approval.html', bridge: 'approval.cjs', content: question, options },
    'approval',
  )
  reviveOnce(window)
  window.once('ready-to-show', () => showElsewhere(window))

  const entry = `cu-approval-${Date.now().toString(36)}`
  const asked: Pending = {
    window,
    settle(answer) {
      if (pending !== asked) return
      pending = null
      removeEphemeral(entry)
      releaseShortcuts()
      console.log(`[CU:approval] decision=${answer}`)
      if (!window.isDestroyed()) window.destroy()
      resolve(answer)
    },
  }
  pending = asked
  window.once('closed', () => asked.settle('cancelled'))
  const kind = payload.escalation ? 'cu-escalation' : 'cu-action-approval'
  const about = payload.escalation?.header ?? 'CU action approval'
  // The log and the chief read it, too, and what is typed can be a password.
  registerEphemeral(entry, kind, `${about} — ${payload.actionType} (#${payload.iterationN})`)
  console.log(
    `[CU:approval] pending #${payload.iterationN} approve=${'approve' in shortcuts} decline=${'decline' in shortcuts}`,
  )
  return { decision, displayId }
}

/**
 * Takes the shortcuts for both answers, which then belong to the whole desktop until they are released. Answers how the
 * system writes those that no other application had.
 */
function holdShortcuts(): CuQuestion['shortcuts'] {
  const answers = (['approve', 'decline'] as const).filter(answer =>
    holdShortcut(SHORTCUTS[answer].keys, () => pending?.settle(answer)),
  )
  const system = process.platform === 'darwin' ? 'mac' : 'others'
  return Object.fromEntries(answers.map(answer => [answer, SHORTCUTS[answer][system]]))
}

function releaseShortcuts(): void {
  for (const { keys } of Object.values(SHORTCUTS)) releaseShortcut(keys)
}

function questionFrom(payload: ApprovalPayload, shortcuts: CuQuestion['shortcuts']): CuQuestion {
  const { iterationN, actionType, actions, rationale, aim, flags, escalation } = payload
  return {
    title: escalation?.header ?? `APPROVE ACTION #${iterationN}`,
    steps: actions.length > 0 ? actions.map(actionInWords) : [actionType],
    reason: rationale || '(no rationale)',
    aim,
    flags,
    allLabel: escalation ? escalation.allLabel : 'APPROVE ALL',
    isEscalation: escalation !== undefined,
    shortcuts,
  }
}

/** Roughly what the page needs to show all of it at once. Whatever is longer scrolls there. */
function heightOf({ steps, reason, aim, flags, allLabel, isEscalation }: CuQuestion): number {
  const lines = (text: string, length: number) =>
    text.split('\n').reduce((sum, line) => sum + Math.max(1, Math.ceil(line.length / length)), 0)
  const between = steps.some(isLongStep) ? '\n' : ' → '
  const needed = lines(steps.join(between), 40) + Math.min(6, lines(reason, 46)) + (flags.length > 0 ? 1 : 0)
  const others = 94 + (allLabel && !isEscalation ? 20 : 0)
  return Math.min(MOST_HEIGHT, Math.max(HEIGHT, others + 15 * needed)) + (aim ? PICTURE_HEIGHT : 0)
}

/** Beside the target, or over it where the display has no room beside it. */
export function placement(target: ScreenRect, height = HEIGHT): ScreenRect & { readonly displayId: number } {
  const { x, y } = centreOf(target)
  const { id: displayId, workArea } = screen.getDisplayNearestPoint({ x: Math.round(x), y: Math.round(y) })
  const left = workArea.x + MARGIN
  const right = workArea.x + workArea.width - WIDTH - MARGIN
  const top = workArea.y + MARGIN
  const bottom = workArea.y + workArea.height - height - MARGIN

  const after = target.x + target.width + MARGIN
  const before = target.x - WIDTH - MARGIN
  const isRoomAfter = after + WIDTH <= workArea.x + workArea.width
  const beside = isRoomAfter ? after : before < workArea.x ? right : before
  return {
    x: Math.round(Math.max(left, Math.min(right, beside))),
    y: Math.round(Math.max(top, Math.min(bottom, target.y))),
    width: WIDTH,
    height,
    displayId,
  }
}
