import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import type { Input } from 'electron'
import type { Session } from '../browser/connection.ts'
import { headless } from '../browser/start.ts'
import { createCodec } from '../codec.ts'

/** The page's half has the types of a browser, so it can't be imported here, and is loaded by name. */
const load = createRequire(import.meta.url)
const pageHalf = () =>
  [
    load('../page/preload.ts').startPreload,
    createCodec,
    load('../page/context-bridge.ts').createContextBridge,
    load('../page/window.ts').followWindow,
  ].join(',\n')

export const codec = createCodec({
  write: bytes => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64'),
  read: text => new Uint8Array(Buffer.from(text, 'base64')),
})

/** A document in a window. If it is gone, messages to it are lost, as they should be. */
export interface Document {
  post(...message: unknown[]): void
}

export type IpcMessage =
  | [kind: 'send', channel: string, args: unknown[], id?: undefined]
  | [kind: 'invoke', channel: string, args: unknown[], id: number]

export type PageMessage =
  | IpcMessage
  | [kind: 'hello']
  | [kind: 'close']
  | [kind: 'open', address: string, name: string, features: string]
  | [kind: 'title', title: string]
  | [kind: 'key', input: Pick<Input, 'type' | 'key' | 'code'>]
  | [kind: 'moved', by: 'focus' | 'blur' | 'resize']
  | [kind: 'permission', name: 'media', wanted: [MediaWanted], id: number]

export interface MediaWanted {
  readonly audio: boolean
  readonly video: boolean
}

export interface Preload {
  readonly file: string
  readonly source: string
}

/** Runs a preload before the scripts of every page in a window, and receives its messages. */
export async function installPreload(
  session: Session,
  preload: Preload | undefined,
  additionalArguments: readonly string[],
  listener: (document: Document, message: PageMessage) => void,
): Promise<void> {
  const binding = randomUUID()
  const receiver = randomUUID()
  const { arch, env, platform, versions } = process
  const settings = {
    binding,
    receiver,
    file: preload?.file,
    hasDisplay: !headless,
    process: {
      type: 'renderer',
      sandboxed: true,
      contextIsolated: true,
      platform,
      arch,
      env: preload ? env : {},
      versions: { ...versions, electron: electronVersion },
      argv: [process.execPath, ...additionalArguments],
    },
  }
  let current: { context: number; document: Document } | undefined
  session.on('Runtime.bindingCalled', ({ name, payload, executionContextId: context }) => {
    if (name !== binding) return
    const message = codec.decode(payload) as PageMessage
    if (message[0] === 'hello') current = { context, document: openDocument(session, context, receiver) }
    if (current?.context === context) listener(current.document, message)
  })
  void session.send('Runtime.addBinding', { name: binding })
  await session.send('Page.addScriptToEvaluateOnNewDocument', {
    source: `((start, ...parts) => start(${JSON.stringify(settings)}, ...parts,
function (require, module, exports, process) {${preload?.source ?? ''}
}))(${pageHalf()})`,
  })
}

/** Reads a preload. If that fails, the error appears in the page, like all errors of a preload. */
export function readPreload(file: string): Preload {
  try {
    return { file, source: readFileSync(file, 'utf8') }
  } catch (error) {
    return { file, source: `throw new Error(${JSON.stringify(String(error))})` }
  }
}

/** The version of Electron that this behaves like. The shell is checked against its type declarations. */
const electronVersion = '45.0.0'

/** Long texts are sent in pieces. The browser takes those much faster, and the page can go on between them. */
const pieces = /.{1,16384}/gsu

function openDocument(session: Session, contextId: number, receiver: string): Document {
  const name = JSON.stringify(receiver)
  const found = session.send('Runtime.evaluate', {
    contextId,
    expression: `(receive => (delete window[${name}], receive))(window[${name}])`,
  })
  return {
    post(...message) {
      const texts = codec.encode(message).match(pieces) ?? []
      found
        .then(({ result: { objectId } }) =>
          texts.forEach((value, index) => {
            void session.send('Runtime.callFunctionOn', {
              objectId,
              functionDeclaration: 'function (text, isLast) { this(text, isLast) }',
              arguments: [{ value }, { value: index === texts.length - 1 }],
              silent: true,
            })
          }),
        )
        .catch(() => {})
    },
  }
}
