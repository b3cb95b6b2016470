/**
 * What only the user may press: their own words to the chief, their consents, the limits of the system's agents, and
 * what can't be taken back. An id stands for its controls in list rows, too. The chief may lead the user to any of them.
 */
const CLICK_ONLY = [
  'chief.input',
  'chief.send',
  'chief.approve',
  'chief.arm-wake',
  'chief.talk',
  'chief.voice-on',
  'chief.computer-use-on',
  'chief.meeting-consent',
  'chief.meeting-approve',
  'consent.approve',
  'onboarding.ctrl-2',
  'cuTask.approve-start',
  'cuTask.mode',
  'skillAcq.install-all',
  'skillAcq.ctrl-2',
  'approvals.approve',
  'approvals.skip',
  'curriculumGate.ratify',
  'curriculumGate.reject',
  'governance.cuGrant.revoke',
  'governance.policy.ratify',
  'governance.policy.revoke',
  'app.trust-mode',
  'settings.cycle-pause',
  'settings.ctrl-5',
  'settings.handle-toggle',
  'settings.toggle',
  'settings.hr-proposal-acknowledge',
  'settings.hr-proposal-decline',
  'settings.confirm-restore',
  'settings.confirm-move',
  'settings.yes-delete-old-location',
  'settings.destroy-files-2',
  'settings.workspace-question.confirm',
  'settings.confirm-empty',
]

export const isClickOnly = (controlId: string): boolean =>
  CLICK_ONLY.some(id => controlId === id || controlId.startsWith(`${id}.`))
