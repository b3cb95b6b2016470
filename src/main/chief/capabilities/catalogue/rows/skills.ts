// biome-ignore-all lint/suspicious/noTemplateCurlyInString: a call fills the placeholders in
import type { CapabilityDescriptor } from '../types.ts'
import { leaveToUser, param, press } from './parts.ts'

/**
 * Shared by the three rows that act on a proposed acquisition. Its name must stay equal to the
 * ${acquisition} placeholder at the end of their control ids; renaming one without the other
 * leaves the id without a value. Those ids are in plain quotes, so the placeholder stays literal
 * text until a call supplies the reference.
 */
const acquisition = param(
  'acquisition',
  'acquisitionRef',
  'the skill acquisition that waits in the Approvals view, by what was searched for',
)
/**
 * Used for reading only. The uninstall row declares its own parameter, also named skill but of
 * kind installRef: several agents can have the same skill, so removal has to point at one
 * installation, while reading needs just the skill.
 */
const skill = param('skill', 'skillRef', 'the installed skill, by its name or skill id')

/**
 * The view or settings tab that holds a control is opened before the control is addressed, so the
 * order of the steps matters. Installing and uninstalling end in leaveToUser, which keeps the last
 * press with the user; dismissing is pressed outright, as it installs nothing. Sourcing a
 * curriculum is marked as 'starts' because the work goes on after the press.
 */
export const SKILL_ROWS: readonly CapabilityDescriptor[] = [
  {
    id: 'skill.install',
    title: 'Install proposed skills',
    description:
      'Opens the Approvals view and stops at the button that installs all skills of a proposed acquisition; the user reads them and presses it.',
    gate: 'none',
    params: [acquisition],
    steps: [
      press('app.play-click-3.approvals', 'approvals'),
      leaveToUser('skillAcq.install-all.${acquisition}', 'installs these skills — you decide'),
    ],
  },
  {
    id: 'skill.dismiss',
    title: 'Dismiss a skill acquisition',
    description: 'Opens the Approvals view and dismisses a proposed acquisition; nothing is installed.',
    gate: 'none',
    params: [acquisition],
    steps: [
      press('app.play-click-3.approvals', 'approvals'),
      press('approvals.dismiss-installs-nothing-rejects-n.${acquisition}', 'dismissed'),
    ],
  },
  {
    id: 'skillAcq.ctrl',
    title: 'Source a curriculum in place of a skill',
    description:
      'Opens the Approvals view and has a curriculum sourced for what skills were searched for. It is started, not complete.',
    gate: 'none',
    effect: 'starts',
    params: [acquisition],
    steps: [
      press('app.play-click-3.approvals', 'approvals'),
      press('skillAcq.ctrl.${acquisition}', 'started', 'starts async curriculum sourcing'),
    ],
  },
  {
    id: 'skill.read',
    title: 'Read a skill',
    description: 'Opens the skill in Settings → Skills and reads it.',
    gate: 'none',
    read: true,
    params: [skill],
    steps: [press('app.openSettings'), press('settings.skills'), press('skillLib.view.${skill}', 'skill')],
  },
  {
    id: 'skill.uninstall',
    title: 'Uninstall a skill',
    description:
      "Opens Settings → Skills and stops at the skill's uninstall button; the user confirms by pressing it.",
    gate: 'destructive',
    params: [
      param(
        'skill',
        'installRef',
        'the installed skill, by its name or skill id; agents can have the same one',
      ),
    ],
    steps: [
      press('app.openSettings', 'settings'),
      press('settings.skills', 'skills'),
      leaveToUser('skillLib.uninstall.${skill}', 'destructive — uninstalls the skill; you confirm'),
    ],
  },
]
