/*
 * Connects a page to the main process and then runs its preload with a small `electron` module.
 * Messages leave encoded through `tell`. `request` adds a number to them, under which `receive`
 * later finds the promise to resolve, while messages of the kind `emit` go to the listeners of
 * their channel. The channel and the window's replaced functions are set up first, so the preload
 * can use them at once.
 */
import type { ByteText, Codec } from '../codec.ts'
import type { ContextBridge } from './context-bridge.ts'

type Listener = (event: object, ...args: unknown[]) => void
type Run = (
  require: (name: string) => unknown,
  module: { exports: object },
  exports: object,
  process: object,
) => void

export interface PreloadSettings {
  /**
   * The names of the functions for sending to the main process and for receiving. They are removed from the window at
   * once.
   */
  readonly binding: string
  readonly receiver: string
  readonly process: object
  readonly file: string
  readonly hasDisplay: boolean
}

/**
 * Runs a preload before the scripts of its page. The page gets this function as source text, so it must not refer to
 * anything outside.
 */
export function startPreload(
  settings: PreloadSettings,
  createCodec: (bytes: ByteText) => Codec,
  createContextBridge: () => ContextBridge,
  followWindow: (tell: (...message: unknown[]) => void, hasDisplay: boolean) => void,
  preload: Run,
): void {
  const page = window as unknown as { [name: string]: unknown }
  const post = page[settings.binding] as (text: string) => void
  // Removed before the check below, so that frames inside the page, which go no further, don't
  // keep it either.
  delete page[settings.binding]
  if (window !== window.top || !post) return

  const codec = createCodec({
    write(bytes) {
      if ('toBase64' in bytes) return (bytes as unknown as { toBase64(): string }).toBase64()
      let text = ''
      // Every byte becomes an argument of the call, and engines limit how many there can be. 70000
      // bytes therefore take three rounds.
      for (let start = 0; start < bytes.length; start += 0x8000)
        text += String.fromCharCode(...bytes.subarray(start, start + 0x8000))
      return btoa(text)
    },
    read: text => Uint8Array.from(atob(text), character => character.charCodeAt(0)),
  })
  const tell = (...message: unknown[]) => post(codec.encode(message))

  const waiting = new Map<number, (answer: { result?: unknown; error?: string }) => void>()
  let asked = 0

  const listeners = new Map<string, Listener[]>()
  function emit(channel: string, args: unknown[]): void {
    const event = { sender: ipcRenderer, ports: [] }
    for (const listener of listeners.get(channel) ?? []) {
      try {
        listener(event, ...args)
      } catch (error) {
        reportError(error)
      }
    }
  }

  function request(
    kind: string,
    name: string,
    args: unknown[],
  ): Promise<{ result?: unknown; error?: string }> {
    const id = ++asked
    tell(kind, name, args, id)
    // Registered in the same turn in which the message was sent, so an answer that arrives in a
    // later task finds it. A failure resolves the promise too, with `error` set.
    return new Promise(resolve => waiting.set(id, resolve))
  }

  const ipcRenderer = {
    async invoke(channel: string, ...args: unknown[]) {
      const { result, error } = await request('invoke', channel, args)
      if (error !== undefined) throw new Error(`Error invoking remote method '${channel}': ${error}`)
      return result
    },
    send: (channel: string, ...args: unknown[]) => tell('send', channel, args),
    on(channel: string, listener: Listener): object {
      // Makes a new array, so a listener that is added while a message is being handed out first
      // hears the next one.
      listeners.set(channel, [...(listeners.get(channel) ?? []), listener])
      return ipcRenderer
    },
  }

  // Long messages arrive in pieces, which must come in order and without others in between. The
  // text is cleared before decoding, so that a message that fails to decode doesn't spoil the
  // next.
  let begun = ''
  function receive(text: string, isLast: boolean): void {
    begun += text
    if (!isLast) return
    const message = begun
    begun = ''
    const [kind, first, second] = codec.decode(message) as [string, unknown, unknown]
    if (kind === 'emit') {
      emit(first as string, second as unknown[])
      return
    }
    waiting.get(first as number)?.(second as object)
    waiting.delete(first as number)
  }
  // Defined before the greeting is sent, so that whatever comes back finds it. Being configurable,
  // it can be deleted from the window later.
  Object.defineProperty(window, settings.receiver, { value: receive, configurable: true })
  tell('hello')
  followWindow(tell, settings.hasDisplay)

  // The application decides before the browser asks the user.
  const devices = navigator.mediaDevices
  // Bound because it is called without its object below. It is undefined where the browser offers
  // no media devices, and then nothing is replaced.
  const open = devices?.getUserMedia.bind(devices)
  if (open) {
    devices.getUserMedia = async (constraints = {}) => {
      await request('permission', 'media', [{ audio: !!constraints.audio, video: !!constraints.video }])
      return open(constraints)
    }
  }

  const electron = { ipcRenderer, contextBridge: createContextBridge() }
  const require = (name: string) => {
    if (name === 'electron' || name === 'electron/renderer') return electron
    throw new Error(`module not found: ${name}`)
  }
  const module = { exports: {} }
  // An error while the preload runs is only logged, so the setup above stays in use.
  try {
    preload(require, module, module.exports, settings.process)
  } catch (error) {
    console.error(`Unable to load preload script: ${settings.file}`)
    console.error(error)
  }
}
