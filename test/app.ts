import { setTimeout as sleep } from 'node:timers/promises'
import { type Browser, chromium, type Page } from 'playwright-core'
import type { AddressName } from '../src/main/frame/addresses/index.ts'
import { emptyHome, type Home } from './home.ts'
import { evaluateInOrb } from './orb.ts'
import { freePort, type RunningProcess, startProcess } from './process.ts'
import { signIn } from './signIn.ts'
import { type AppWindow, drive } from './window.ts'

// The windows are driven through an address of this computer, which no company's proxy reaches.
process.env.no_proxy = ['127.0.0.1', process.env.no_proxy || process.env.NO_PROXY].join()

export interface Options {
  /** The home folder. If absent, a new one is created. */
  readonly home?: Home
  /** The system that the application believes it runs on. */
  readonly platform?: 'darwin' | 'win32'
  /** By name: addresses of the test's own servers, in place of outside services. */
  readonly addresses?: Partial<Record<AddressName, string>>
  readonly env?: NodeJS.ProcessEnv
  /** Answers to questions that are asked before there is a window, in their order. */
  readonly answers?: readonly (readonly [question: string, value: unknown])[]
  /** Keeps the animations and the boot cascade, which tests otherwise switch off. The story has to sign in itself. */
  readonly moving?: boolean
  /** Stops at the sign-in, which is otherwise done before the story begins. */
  readonly signedOut?: boolean
  /** Signs in and stops at the first run, which is otherwise done before the story begins. */
  readonly firstRun?: boolean
  /** Runs the main process from its sources and not from the build, so that `call` can reach its functions. */
  readonly fromSources?: boolean
  /** The main file of another application, for comparisons. */
  readonly main?: string
  /** Further options for the browser. */
  readonly args?: readonly string[]
  /** For how many milliseconds the test waits before it connects to the windows. */
  readonly undisturbed?: number
}

export type App = Awaited<ReturnType<typeof startApp>>

/** Starts the built application and waits until its windows can be driven. */
export async function startApp(options: Options = {}) {
  const { home = emptyHome() } = options
  const port = await freePort()
  const still = options.moving ? [] : ['--force-prefers-reduced-motion']
  const args = [`--remote-debugging-port=${port}`, ...still, ...(options.args ?? [])]
  const main = options.fromSources ? 'src/main/index.ts' : options.main
  const running = startProcess(args, environment(home, options), main)
  for (const answer of options.answers ?? []) running.person.answer(...answer)
  await sleep(options.undisturbed ?? 0)
  const browser = await connect(port, running)

  const signsIn = !options.signedOut && !options.moving && !options.main
  const pages = () => browser.contexts().flatMap(context => context.pages())
  const questions = new WeakSet<Page>()

  /** The window that shows this page of the page bundle, such as `cockpit/index`. */
  async function window(name = 'index'): Promise<AppWindow> {
    const path = new RegExp(`(?<!/cockpit)/${name}\\.html$`)
    for (const end = Date.now() + 30_000; Date.now() < end; await sleep(20)) {
      const page = pages().find(each => path.test(new URL(each.url()).pathname))
      if (!page) continue
      const found = drive(page)
      if (name === 'index' && signsIn) await signIn(found, options)
      return found
    }
    throw new Error(`No window shows ${name}.html. ${problemReport(running, home)}`)
  }

  /** The window of the next question. That of the last one may still be closing, and is left out. */
  async function nextQuestion(address: string, content: string): Promise<Page> {
    const isNext = (page: Page) => page.url().includes(address) && !questions.has(page)
    for (const end = Date.now() + 30_000; Date.now() < end; await sleep(20)) {
      const page = pages().find(isNext)
      if (!page) continue
      questions.add(page)
      await page.locator(content).waitFor()
      return page
    }
    throw new Error(`No question is open. ${problemReport(running, home)}`)
  }

  /** The next box in which a task asks, once the user sees it. Another application may lie over it. */
  async function nextBox(): Promise<Page> {
    const box = await nextQuestion('/beside/question.html', 'main')
    for (const end = Date.now() + 10_000; Date.now() < end; await sleep(20)) {
      const isSeen = (await running.person.look()).some(
        each => each.title === 'Confirm Action' && each.isSeen,
      )
      if (isSeen) return box
    }
    throw new Error('The user doesn’t see the question.')
  }

  return {
    home,
    /** The port through which the windows are controlled. */
    port,
    window,
    pages,
    /** Evaluates an expression in the orb's page. */
    orb: (expression: string) => evaluateInOrb(browser, expression),
    /** The window of the next question that the test answers by hand. */
    dialog: () => nextQuestion('/.window-dialog', '.ready'),
    box: nextBox,
    /** Answers the next box in which a task asks, and may tick that it isn't to ask again. */
    async answerBox(answer: 'Proceed' | 'Cancel', isTicked = false): Promise<void> {
      const box = await nextBox()
      if (isTicked) await box.getByRole('checkbox').check()
      await box.getByRole('button', { name: answer }).click()
    },
    ...running,
    async quit(): Promise<number | string> {
      running.signal('SIGTERM')
      return running.ended
    },
    async kill(): Promise<void> {
      running.signal('SIGKILL')
      await running.ended
    },
    async pictures(name: string): Promise<string[]> {
      return Promise.all(pages().map((page, index) => drive(page).picture(`${name}-${index + 1}`)))
    },
  }
}

/**
 * Starts the application and waits until it ends by itself, or kills it after some milliseconds. Answers how it has
 * ended.
 */
export async function runToEnd(options: Options & { readonly home: Home; readonly killAfter?: number }) {
  const { ended, output, person, signal } = startProcess([], environment(options.home, options), options.main)
  for (const answer of options.answers ?? []) person.answer(...answer)
  if (options.killAfter !== undefined) setTimeout(signal, options.killAfter, 'SIGKILL')
  return { status: await ended, output: output(), notices: person.notices }
}

function environment(home: Home, { platform, addresses, env }: Options): NodeJS.ProcessEnv {
  if (addresses) home.write('addresses.json', JSON.stringify(addresses))
  return {
    ...process.env,
    ...home.environment,
    DUVEVOV_HEADLESS: '1',
    ...(platform && { DUVEVOV_PLATFORM: platform }),
    ...(addresses && { TAVIK_ADDRESSES: home.inside('addresses.json') }),
    ...env,
  }
}

async function connect(port: number, running: RunningProcess): Promise<Browser> {
  for (const end = Date.now() + 60_000; Date.now() < end; await sleep(20)) {
    if (!running.isRunning()) break
    try {
      // The driver's defaults would switch the animations on again. Now and then a connection hangs while the windows
      // open, and the next one doesn't.
      return await chromium.connectOverCDP(`http://127.0.0.1:${port}`, { noDefaults: true, timeout: 15_000 })
    } catch {}
  }
  running.signal('SIGKILL')
  throw new Error(`The application opened no window.\n${running.output()}`)
}

/** The application's log, and everything else that it has written. */
export function problemReport(running: Pick<RunningProcess, 'output'>, home: Home): string {
  const log = home.log()
  const others = running.output().split('\n')
  return ['Its log:', log, 'Its other output:', ...others.filter(line => !log.includes(line.trim()))].join(
    '\n',
  )
}
