import { ExplainedError } from '../../../frame/errors/index.ts'
import type { CapabilityParams, EmitKind } from '../catalogue/index.ts'
import type { DispatchContext } from '../context.ts'
import { agentCurate } from './agentCurate.ts'
import { browserInteract } from './browserInteract.ts'
import { browserPage } from './browserPage.ts'
import { browserSnapshot } from './browserSnapshot.ts'
import { calendarMeetings } from './calendarMeetings.ts'
import { cuTask } from './cuTask.ts'
import type { Emitter } from './emitter.ts'
import { meetingArmJoin } from './meetingArmJoin.ts'
import { meetingCancelJoin } from './meetingCancelJoin.ts'
import { nativeInteract } from './nativeInteract.ts'
import { nativeSnapshot } from './nativeSnapshot.ts'
import { profileUpdate } from './profileUpdate.ts'
import { skillAcquisition } from './skillAcquisition.ts'
import { wakeDisarm } from './wakeDisarm.ts'
import { webOpen } from './webOpen.ts'
import { webRead } from './webRead.ts'
import { webSearch } from './webSearch.ts'

export { approving, lastApprovedBrowser, wantedElement } from './approvedPage.ts'
export { approvingControl, appTarget, findControl, wantedControl } from './appTarget.ts'
export { MaybeDoneError } from './emitter.ts'
export { refuseTimes } from './meetingArmJoin.ts'

const EMITTERS: Readonly<Record<EmitKind, Emitter>> = {
  cuTask,
  webRead,
  webSearch,
  webOpen,
  browserPage,
  browserSnapshot,
  browserInteract,
  nativeSnapshot,
  nativeInteract,
  calendarMeetings,
  meetingArmJoin,
  meetingCancelJoin,
  wakeDisarm,
  profileUpdate,
  skillAcquisition,
  agentCurate,
}

/** Runs a capability inside the main process; what fails throws one sentence for the chief's model. */
export async function runEmitter(
  kind: EmitKind,
  params: CapabilityParams,
  context: DispatchContext,
): Promise<unknown> {
  const emit: Emitter | undefined = EMITTERS[kind]
  if (!emit) throw new ExplainedError(`unknown emitter '${kind}' — descriptor defect.`)
  return emit(params, context)
}
