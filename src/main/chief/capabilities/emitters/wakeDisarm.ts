import { disarmWakeForCapability } from '../../../speech/voice/index.ts'

export function wakeDisarm() {
  const { armed } = disarmWakeForCapability()
  console.log(`[Wake:disarm] capability disarm → armed=${armed}`)
  return { armed }
}
