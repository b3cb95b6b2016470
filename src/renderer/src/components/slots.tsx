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
 * Places of the working layout that wait for parts of other subsystems. A component appears in one by standing
 * in its list; it reads what it needs with `useRecords` and the bridge, and draws nothing while it has nothing.
 */
const slots: Readonly<Record<SlotName, readonly ComponentType[]>> = {
  /** Title bar, after the brand: for whom and on what the user works, and whether a meeting is recorded. */
  switcher: [TitleBarSwitcher, MeetingSign],
  /** Title bar, before the version: what listens, runs and waits. */
  figures: [OpenMicrophone, ProviderMissing, WorkFigures],
  /** Foot and sheets of the view. Sheets are fixed to the window, and read together with the view. */
  overView: [Notices, Ticker, TaskSheet, ArtifactSheet],
  /** Questions to the user over the whole window. */
  dialogs: [MeetingStart],
}

export function Slot({ name }: { name: SlotName }) {
  return slots[name].map(Part => <Part key={Part.displayName ?? Part.name} />)
}
