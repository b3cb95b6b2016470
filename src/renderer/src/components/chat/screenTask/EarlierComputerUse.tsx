/*
 * Shows a switch for computer use that knows whether it was on earlier, or nothing where the
 * platform gives a reason against it.
 */
import { whyNoComputerUse } from '../../../lib/platform.ts'
import { useGoverned } from '../../../lib/useGoverned.ts'
import { EarlierSwitch } from '../../controls/EarlierSwitch.tsx'

export function EarlierComputerUse() {
  const { computerUse } = window.tavik.governance
  const wasOn = useGoverned(() => computerUse.wasEnabled())
  // Stands after the hook, since React needs the same hooks on each render.
  if (whyNoComputerUse()) return null
  return (
    <EarlierSwitch name="Computer use" regId="chief.computer-use" wasOn={wasOn} set={computerUse.setEnabled}>
      With it, Kaelo now carries out whole tasks in other applications. Meanwhile, pictures of your screen are
      sent to Anthropic, whose model says what to click and type.
    </EarlierSwitch>
  )
}
