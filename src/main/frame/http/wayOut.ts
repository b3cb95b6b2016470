import { once } from 'node:events'
import * as http from 'node:http'
import { setDefaultAutoSelectFamilyAttemptTimeout } from 'node:net'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import { Worker } from 'node:worker_threads'
import { session } from 'electron'
import { isNear } from './near.ts'

/** The proxy is looked up again after this time. It changes with the network that a portable computer is in. */
const LOOK_AGAIN_MS = 60_000
const ANY_SITE = 'https://example.com/'

/**
 * How long each address of a server may take to answer before the next one is tried. Node's quarter of a second is too little
 * for slow connections; with more than this, those whose IPv6 leads nowhere would wait each time.
 */
const ADDRESS_MS = 1000

let proxy: URL | undefined
/** Whether the system reaches a server past its proxy, by the server's name. Empty if the proxy isn't the system's. */
const passes = new Map<string, boolean>()
let asksSystem = false
let giveBack = () => {}
/** Settled once the system's certificates are known, and gone after that. */
let learning: Promise<void> | undefined

/** Lets all requests use the same proxy as the user's other programs, and trust the same certificates. */
export function findWayOut(): void {
  setDefaultAutoSelectFamilyAttemptTimeout(ADDRESS_MS)
  // Some companies look into encrypted connections, and vouch for them with a certificate of their own. Outside of
  // Electron, Node is started with NODE_USE_SYSTEM_CA, which takes no time before the first request.
  if (process.versions.electron) trustSystem()
  const { https_proxy, HTTPS_PROXY, http_proxy, HTTP_PROXY } = process.env
  const chosen = https_proxy || HTTPS_PROXY || http_proxy || HTTP_PROXY
  if (chosen) take(chosen)
  else {
    asksSystem = true
    followSystem()
    setInterval(followSystem, LOOK_AGAIN_MS).unref()
  }
}

const READ_CERTIFICATES =
  "require('node:worker_threads').parentPort.postMessage(require('node:tls').getCACertificates('system'))"

/**
 * Trusts the certificates of the system. macOS judges each of them before it tells them, which can take a minute, so there
 * a thread asks. The windows open meanwhile, and requests wait.
 */
function trustSystem(): void {
  const trust = (certificates: readonly string[]) =>
    setDefaultCACertificates([...new Set([...getCACertificates('default'), ...certificates])])
  if (process.platform !== 'darwin') {
    trust(getCACertificates('system'))
    return
  }
  const thread = new Worker(READ_CERTIFICATES, { eval: true, execArgv: [] })
  learning = once(thread, 'message')
    .then(([certificates]) => trust(certificates))
    .catch(error => console.warn('[Network] The system’s certificates could not be read:', error))
    .finally(() => {
      learning = undefined
    })
  thread.unref()
  node[DISPATCHER] = onceTrusting(node[DISPATCHER])
}

/** Hands a request on once it can be said whom to trust. Models on this computer need no certificate. */
const onceTrusting = (to: Dispatcher): Dispatcher => ({
  dispatch(request, handler) {
    const isOpen = String(request.origin).startsWith('http:')
    if (!learning || isOpen) return to.dispatch(request, handler)
    void learning.then(() => to.dispatch(request, handler))
    return true
  },
})

/** Until then, nothing is sent to an address. Undefined if nobody has to wait. */
export const untilTrusting = (address: string): Promise<void> | undefined =>
  address.startsWith('https:') ? learning : undefined

/** The proxy through which an address is reached, if any. */
export function proxyFor(address: string): URL | undefined {
  const { hostname } = new URL(address)
  return isNear(hostname) || isExcepted(hostname) || passes.get(hostname) ? undefined : proxy
}

/** The agent for a request that isn't made by `fetch`. */
export async function agentFor(address: string): Promise<http.Agent | false | undefined> {
  await untilTrusting(address)
  if (isUnsure(address)) await learnWay(address)
  return proxy && !proxyFor(address) ? false : undefined
}

function isExcepted(hostname: string): boolean {
  const { no_proxy, NO_PROXY } = process.env
  const names = (no_proxy || NO_PROXY || '')
    .toLowerCase()
    .split(/[\s,]+/)
    .filter(Boolean)
  return names.some(name => name === '*' || `.${hostname}`.endsWith(`.${name.replace(/^\*?\.|:\d+$/g, '')}`))
}

/**
 * Asks the system for its proxy. The start doesn't wait for the answer, which takes seconds if the system looks for a
 * proxy in its network.
 */
function followSystem(): void {
  askSystem(ANY_SITE).then(
    place => {
      passes.clear()
      take(place)
    },
    error => console.warn('[Network] The system could not tell its proxy:', error),
  )
}

/** The proxy that the system uses for an address, if any. Its answer is such as "PROXY proxy.example:8080; DIRECT". */
async function askSystem(address: string): Promise<string | undefined> {
  const answer = await session.defaultSession.resolveProxy(address)
  const [, kind, place] = /^(PROXY|HTTPS) ([^\s;]+)/.exec(answer) ?? []
  return place && `${kind === 'HTTPS' ? 'https' : 'http'}://${place}`
}

function take(address = ''): void {
  const next = URL.parse(address.includes('://') ? address : `http://${address}`) ?? undefined
  if (next?.href === proxy?.href) return
  giveBack()
  proxy = next
  giveBack = next ? sendThrough(next.href) : () => {}
  console.log(
    `[Network] Requests go ${next ? `through the proxy ${next.host}` : 'straight to their servers'}.`,
  )
}

/** The part of Node that carries out a `fetch`. It lies where it can be replaced. */
interface Dispatcher {
  dispatch(request: { readonly origin: string | URL }, handler: unknown): boolean
}
const DISPATCHER = Symbol.for('undici.globalDispatcher.1')
const node = globalThis as unknown as { [DISPATCHER]: Dispatcher }

function sendThrough(address: string): () => void {
  const direct = node[DISPATCHER]
  const restore = http.setGlobalProxyFromEnv({ HTTP_PROXY: address, HTTPS_PROXY: address })
  const proxied = onceTrusting(node[DISPATCHER])
  // Chooses for each request. Node's own list of exceptions has only single names, but models can run on any computer
  // of the network.
  node[DISPATCHER] = {
    dispatch(request, handler) {
      const origin = String(request.origin)
      const send = () => (proxyFor(origin) ? proxied : direct).dispatch(request, handler)
      if (!isUnsure(origin)) return send()
      void learnWay(origin).then(send)
      return true
    },
  }
  return restore
}

/** Servers inside a company are often excepted from its proxy, and what is sent to them is not for that to read. */
const isUnsure = (address: string) =>
  asksSystem && proxyFor(address) !== undefined && !passes.has(new URL(address).hostname)

async function learnWay(address: string): Promise<void> {
  const place = await askSystem(address).catch(() => proxy?.href)
  passes.set(new URL(address).hostname, !place)
}
