import type { AppWindow } from '../window.ts'

const GENERATOR = 'workflows.gen-description'

/** By field: what the user has begun to write there, and the controls that lead to it. */
const BEGUN: Readonly<Record<string, readonly [text: string, ...way: string[]]>> = {
  'app.dispatch-a-task-to-your-agents-shi': ['Write a letter to', 'app.play-click-3.telemetry'],
  'taskDetail.reason-optional': [
    'It is',
    'app.play-click-3.telemetry',
    'app.detail-task.count-99',
    'taskDetail.flag',
  ],
  'app.note-title': ['Keys', 'app.play-click-3.memory', 'app.new-note'],
  'app.note-body': ['The key is', 'app.play-click-3.memory', 'app.new-note'],
  'teach.domain': ['How to fold', 'app.play-click-3.teach'],
  'teach.not-run-reason': ['Its page', 'app.play-click-3.teach', 'teach.curriculum.failed-2'],
  'curriculumGate.rejection-reason-optional.proposed-0': ['We have', 'app.play-click-3.approvals'],
  'spotCheck.points.check-0.Colour': ['3', 'app.play-click-3.approvals'],
  'workflows.workflow-name': ['Monthly', 'app.play-click-3.workflows', 'workflows.toggle-creating'],
  'workflows.what-should-this-agent-do': [
    'Count the lamps and',
    'app.play-click-3.workflows',
    'workflows.selected.offer',
    'canvas.node.offer-1',
  ],
  'projectSwitcher.project-name': [
    'Curtains',
    'projectSwitcher.toggle-open',
    'projectSwitcher.new-personal-project',
  ],
  [GENERATOR]: ['Each Monday', 'app.play-click-3.workflows', 'workflows.generate-a-workflow-from-descripti'],
  'chief.input': ['And tell me', 'chief.conversations', 'conversationLog.ctrl-2.dawn'],
}

/** Fields that have the same id for other records, or for what the chief writes. */
const SHARED = [
  'app.note-title',
  'app.note-body',
  'chief.input',
  'taskDetail.reason-optional',
  'teach.not-run-reason',
  'workflows.what-should-this-agent-do',
]

/** Goes to a field as the user would, closing what is in the way. */
async function goTo(main: AppWindow, id: string, way: readonly string[]): Promise<void> {
  const isThere = async () => !SHARED.includes(id) && (await main.control(id).isVisible())
  for (const each of way) {
    // The second one closes the sheet in which the first has closed a form.
    if (each === way[0]) for (const key of ['Escape', 'Escape']) await main.page.keyboard.press(key)
    else if (await isThere()) return
    if (each.startsWith('canvas.')) await main.invoke(each, { select: true })
    else await main.click(each)
  }
}

export async function beginToWrite(main: AppWindow): Promise<void> {
  for (const [id, [text, ...way]] of Object.entries(BEGUN)) {
    await goTo(main, id, way)
    await main.type(id, text)
  }
  await main.page.keyboard.press('Escape')
}

/** What has become of the texts, for those that aren't as they were. */
export async function lostTexts(main: AppWindow): Promise<string[]> {
  const earlier = 'workflows.earlier-description'
  const lost: string[] = []
  for (const [id, [text, ...way]] of Object.entries(BEGUN)) {
    const now = await goTo(main, id, way)
      // The chief's own description can stand there, with the user's one press away.
      .then(async () => id === GENERATOR && (await main.control(earlier).isVisible()) && main.click(earlier))
      .then(() => main.read(id))
      .catch(error => String(error).split('\n')[0])
    if (now !== text) lost.push(`${id}: ${now}`)
  }
  return lost
}

/** As `lostTexts`, but only for the fields that the page shows at this moment. */
export const lostInSight = ({ page }: AppWindow): Promise<string[]> =>
  page.evaluate(
    begun =>
      begun.flatMap(([id, [text]]) => {
        const now = window.__tvkControls.has(id) ? window.__tvkControls.readState(id) : text
        return now === text ? [] : [`${id}: ${now}`]
      }),
    Object.entries(BEGUN).filter(([id]) => !SHARED.includes(id)),
  )
