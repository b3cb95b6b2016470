import type { ComponentType } from 'react'
import { ArtifactSheet } from './artifact/ArtifactSheet.tsx'
import { ProviderMissing } from './firstRun/ProviderMissing.tsx'
import { MeetingSign } from './meeting/MeetingSign.tsx'
import { MeetingStart } from './meeting/MeetingStart.tsx'
import { Notices } from './notices/Notices.tsx'
import { TitleBarSwitcher } from './switcher/TitleBarSwitcher.tsx'
import { TaskSheet } from './task/sheet/TaskSheet.tsx'
import { Ticker } from './ticker/Ticker.tsx'
import { OpenMicrophone } from './voice/OpenMicrophone.tsx'
import { WorkFigures } from './work/WorkFigures.tsx'

type SlotName = 'switcher' | 'figures' | 'overView' | 'dialogs'

/**
 * Places in the working layout for parts of other subsystems. A component appears in a place if it is in its list. It
 * reads its data itself, and draws nothing as long as it has none.
 */
const slots: Readonly<Record<SlotName, readonly ComponentType[]>> = {
  /** In the title bar, after the name: for whom and on what the user works, and whether a meeting is being recorded. */
  switcher: [TitleBarSwitcher, MeetingSign],
  /** In the title bar, before the version: what listens, runs and waits. */
  figures: [OpenMicrophone, ProviderMissing, WorkFigures],
  /** At the foot of the view, and sheets that lie over it. The chief reads them together with the view. */
  overView: [Notices, Ticker, TaskSheet, ArtifactSheet],
  /** Questions to the user, which lie over the whole window. */
  dialogs: [MeetingStart],
}

export function Slot({ name }: { name: SlotName }) {
  return slots[name].map(Part => <Part key={Part.displayName ?? Part.name} />)
}
