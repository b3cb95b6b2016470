import { messageOf, WAKE_PHRASE } from '../../../shared/index.ts'
import { createValue } from '../../lib/value.ts'
import { listen, showOpen, whenLost } from './microphone.ts'
import { tellUser } from './pushToTalk.ts'
import { WAKE_FILES } from './wakePhrase.ts'

export const wakeArmed = createValue(false)

const MISSING = `DuvevOV can’t listen for “${WAKE_PHRASE}”: its files are missing (${WAKE_FILES.join(', ')}). “npm run build” brings them back.`

async function read(file: string): Promise<Uint8Array> {
  const answer = await fetch(new URL(`./detector/${file}`, document.baseURI)).catch(() => null)
  if (!answer?.ok) throw new Error(MISSING)
  return new Uint8Array(await answer.arrayBuffer())
}

/**
 * Calls `tell` each time that the phrase is heard in the given sound. If its files are missing, this fails with a
 * sentence for the user.
 */
export async function openPhrase(tell: () => void, least?: number) {
  const models = await Promise.all(WAKE_FILES.map(read))
  const { listenForPhrase } = await import('./detector.ts')
  return listenForPhrase(models, tell, least)
}

/** Whether the files for the wake phrase are there. */
export const hasPhrase = (): Promise<boolean> =>
  Promise.all(WAKE_FILES.map(read)).then(
    () => true,
    () => false,
  )

/** Switches the wake phrase on or off. */
export async function flipWake(): Promise<void> {
  const { wake } = window.tavik
  try {
    if (wakeArmed.get()) {
      await wake.disarm()
      return
    }
    await Promise.all(WAKE_FILES.map(read))
    const answer = await wake.arm()
    if (!answer.ok) throw new Error(answer.error)
  } catch (error) {
    tellUser(messageOf(error))
  }
}

/** Listens for the phrase whenever the main process asks for that. */
export function followWake(): void {
  const { wake } = window.tavik
  let listening: Promise<() => Promise<void>> | null = null

  async function open(): Promise<() => Promise<void>> {
    const phrase = await openPhrase(wake.detected)
    const { hearSteps } = await import('./detector.ts')
    let hide = () => {}
    const show = (word: string) => {
      const before = hide
      hide = showOpen(word, true)
      before()
    }
    const openMicrophone = async () => {
      show('Opening')
      const stream = await listen()
      whenLost(stream, () => void wake.disarm())
      return stream
    }
    const steps = await hearSteps(openMicrophone, samples => void phrase.hear(samples)).catch(error => {
      hide()
      throw error
    })
    show(`Waits for “${WAKE_PHRASE}”`)
    return async () => {
      hide()
      await steps.destroy()
      await phrase.release()
    }
  }

  wake.onArmedChanged(({ armed }) => wakeArmed.set(armed))
  wake.onRun(() => {
    listening = open()
    listening.catch(error => {
      listening = null
      tellUser(messageOf(error))
      void wake.disarm()
    })
  })
  wake.onStop(() => {
    const closing = listening
    listening = null
    closing?.then(
      close => close(),
      () => {},
    )
  })
}
