/*
 * Checks windows, messages, dialogs, shortcuts and the start and end of an application against the
 * behaviour of Electron. A fixture application is started, and the tests run code in its main
 * process with `app.run` and in its page with `inPage`. Most tests share this one application, so
 * what they change stays for those that follow, such as the window's size or the handler for
 * permissions. The last test ends it and starts it again on the same home. Tests that need a
 * display or a browser of their own start a separate one, or are skipped where Electron itself is
 * wanted.
 */
import { execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { createRequire } from 'node:module'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { isElectronWanted } from '../scripts/setup/desktop.ts'
import { runToEnd } from './app.ts'
import { startDisplay } from './display.ts'
import { FIXTURE, type Fixture, startFixture } from './fixture.ts'
import { emptyHome } from './home.ts'

const home = emptyHome()
/**
 * Replaced by the last test, so `afterAll` kills whichever was started last. It is still undefined
 * there if the first start failed.
 */
let app: Fixture
beforeAll(async () => {
  app = await startFixture(home)
})
afterAll(async () => {
  await app?.kill()
  home.remove()
})

/**
 * Takes code as text, because names such as `fixture` or `seek` exist only in the page. If the
 * code gives a promise, its result is awaited.
 */
const inPage = (code: string): Promise<unknown> => app.page.evaluate(code)

describe('a window', () => {
  test('gives its page the size that it has', async () => {
    expect(await inPage('[innerWidth, innerHeight]')).toEqual([900, 700])
    // The page gets exactly the size of the window's bounds, so no frame takes a part of it.
    await app.run((_electron, window) => window.setBounds({ width: 640, height: 480 }))
    await expect.poll(() => inPage('[innerWidth, innerHeight]')).toEqual([640, 480])
    const picture = await app.run(async (_electron, window) =>
      (await window.webContents.capturePage()).getSize(),
    )
    expect(picture).toEqual({ width: 640, height: 480 })
  })

  test('lives as in Electron, and closes only when the application lets it', async () => {
    // This function runs in the main process and can't reach the variables of the test. It
    // therefore collects events and answers in one list, in the order in which they occur, and
    // returns that.
    const life = await app.run(async ({ BrowserWindow }, first) => {
      const seen: unknown[] = []
      const second = new BrowserWindow({ show: false, width: 300, height: 200 })
      for (const name of [
        'show',
        'focus',
        'minimize',
        'restore',
        'maximize',
        'unmaximize',
        'hide',
        'close',
        'closed',
      ]) {
        second.on(name as 'show', () => seen.push(name))
      }
      // Listens before loading starts, since the event can come before `loadURL` resolves.
      const painted = new Promise<void>(resolve => second.once('ready-to-show', resolve))
      await second.loadURL(
        'data:text/html,<title>Second</title><script>addEventListener("click", close)</script>Hello',
      )
      await painted
      seen.push(second.isVisible(), second.getTitle())
      second.show()
      // Gives the events of showing and focusing a turn to arrive before the focus is compared.
      await new Promise(setImmediate)
      seen.push(first.isFocused(), BrowserWindow.getFocusedWindow() === second)
      second.minimize()
      second.restore()
      second.maximize()
      second.unmaximize()
      seen.push(second.getBounds().width)
      second.hide()
      // Holds back only the first attempt to close, after which the window must still exist. The
      // page's own `close()` further down then goes through.
      second.once('close', event => event.preventDefault())
      second.close()
      seen.push(second.isDestroyed())
      const closed = new Promise<void>(resolve => second.once('closed', resolve))
      await second.webContents.executeJavaScript('dispatchEvent(new Event("click"))')
      await closed
      return [...seen, second.isDestroyed(), BrowserWindow.getAllWindows().length]
    })
    const states = ['minimize', 'restore', 'maximize', 'unmaximize', 300, 'hide']
    // The first close leaves `close` and false. The second leaves `close` and `closed`, then true
    // for the destroyed window and 1 for the window that remains.
    expect(life).toEqual([
      ...[false, 'Second', 'show', 'focus', false, true],
      ...states,
      ...['close', false, 'close', 'closed', true, 1],
    ])
  })

  test('stays on its page, and reaches no file beside it', async () => {
    const asked = app.run(
      (_electron, window) =>
        new Promise<string[]>(resolve => {
          const seen: string[] = []
          // `push` returns the new length, so the promise resolves with the second address. Which
          // of the two comes first isn't fixed, hence the sorting below.
          const note = (url: string) => void (seen.push(url) === 2 && resolve(seen))
          window.webContents.once('will-navigate', event => {
            event.preventDefault()
            note(event.url)
          })
          window.webContents.setWindowOpenHandler(({ url }) => {
            note(url)
            return { action: 'deny' }
          })
        }),
    )
    // There must be no earlier page to go back to. The wait gives a wrong step back the time to
    // happen before the page is used further.
    await inPage(`history.back(); new Promise(resolve => setTimeout(resolve, 300))`)
    await inPage(
      `document.body.insertAdjacentHTML('beforeend', '<a href="https://opened.invalid/">Link</a>')`,
    )
    // A middle click asks for a new window and so reaches the handler for opening. Setting
    // `location.href` afterwards reaches `will-navigate` instead.
    await app.page.getByText('Link').click({ button: 'middle' })
    await inPage(`document.querySelector('a').remove(); location.href = 'https://elsewhere.invalid/'`)
    expect((await asked).toSorted()).toEqual(['https://elsewhere.invalid/', 'https://opened.invalid/'])
    expect(await inPage('document.body.innerText')).toBe('Ready')
    // With a plain slash, the browser would resolve `..` itself before asking. Encoded as `%2f`,
    // it reaches the application's handler, which has to refuse it.
    expect(await inPage(`fetch('/..%2fpackage.json').then(answer => answer.status)`)).toBe(404)
    await expect.poll(() => app.pages().length).toBe(1)
  })

  test('with a session of its own is kept from the application and shows its page to nobody', async () => {
    const asked: string[] = []
    // Answers each plain request with the same page, whatever its host, so nothing needs to listen
    // on port 8080. An https address would come as `CONNECT`, for which this server has no
    // listener, so the page's fetch fails unless the session itself answers for the application.
    const proxy = createServer((request, response) => {
      asked.push(String(request.url))
      response.writeHead(200, { 'content-type': 'text/html' })
      response.end(`<title>Read</title><body><script>
        const say = text => document.body.append(text + ' ')
        fetch('https://app.invalid/index.html').then(() => say('the application'), () => say('nothing'))
        Notification.requestPermission().then(say)
        say(confirm('Sure?'))
        localStorage.visits = 1 + Number(localStorage.visits ?? 0)
        say(localStorage.visits)</script>`)
    })
    await new Promise<void>(done => proxy.listen(0, '127.0.0.1', done))
    const { port } = proxy.address() as AddressInfo
    const read = () =>
      app.run(async ({ BrowserWindow, session }, _window, proxyRules) => {
        const own = session.fromPartition('reading')
        await own.setProxy({ proxyRules, proxyBypassRules: '<-loopback>' })
        own.setPermissionRequestHandler((_contents, _permission, answer) => answer(false))
        // With dialogs disabled, `confirm` answers false at once instead of waiting for a person.
        const window = new BrowserWindow({
          show: false,
          webPreferences: { session: own, disableDialogs: true },
        })
        await window.loadURL('http://127.0.0.1:8080/page')
        // The fetch and the question for permission end after the page has loaded, and add their
        // words only then.
        await new Promise(resolve => setTimeout(resolve, 500))
        const text = await window.webContents.executeJavaScript('document.body.innerText')
        window.destroy()
        // The second reading uses the same partition. If the data stayed, it would count 2 visits
        // instead of 1.
        await own.clearData()
        // The words arrive in no fixed order, so they are sorted before they are compared.
        return text.trim().split(' ').toSorted()
      }, `127.0.0.1:${port}`)
    const seen = ['1', 'denied', 'false', 'nothing']
    expect(await read()).toEqual(seen)
    expect(await read()).toEqual(seen)
    expect(asked).toContain('http://127.0.0.1:8080/page')
    expect(app.pages()).toHaveLength(1)
    proxy.close()
  })
})

describe('messages', () => {
  test('carry every value and fail in Electron’s words', async () => {
    // JSON would lose all three: it drops the undefined property, turns the infinity into null and
    // the bytes into a plain object.
    const echo = `fixture.invoke('echo', { absent: undefined, least: -Infinity, bytes: new Uint8Array([1, 2]) })`
    expect(
      await inPage(
        `${echo}.then(v => ['absent' in v, v.least === -Infinity, v.bytes instanceof Uint8Array])`,
      ),
    ).toEqual([true, true, true])
    // The text is sent in several pieces, and must not be cut inside a sign.
    const long = `const text = 'a' + '😀'.repeat(100_000)`
    // Each sign takes two UTF-16 units, and the leading `a` makes it begin at an odd index. A cut
    // at an even index therefore goes through the middle of a sign. The comparison is made in the
    // page, so the text isn't carried to the test as well.
    expect(
      await inPage(`(async () => { ${long}; return await fixture.invoke('echo', text) === text })()`),
    ).toBe(true)
    // The error is caught in the page, so the message is the one that the page's own code would
    // see.
    const failure = (call: string) => inPage(`${call}.catch(error => error.message)`)
    expect(await failure(`fixture.invoke('fail')`)).toBe(
      "Error invoking remote method 'fail': TypeError: It broke",
    )
    expect(await failure(`fixture.invoke('none')`)).toBe(
      "Error invoking remote method 'none': Error: No handler registered for 'none'",
    )
    expect(await failure(`fixture.invoke('uncloneable')`)).toBe(
      "Error invoking remote method 'uncloneable': Error: An object could not be cloned.",
    )
    expect(
      await app.run(({ ipcMain }) => {
        // The fixture has already registered `echo`, so this has to throw. If it didn't, the
        // result would be undefined and the test would fail.
        try {
          ipcMain.handle('echo', () => {})
        } catch (error) {
          return (error as Error).message
        }
      }),
    ).toBe("Attempted to register a second handler for 'echo'")
  })

  test('reach the page from the main process, in order', async () => {
    // The listener has to be in place before the first message is sent. `void` keeps the result of
    // the expression from being carried back.
    await inPage('void (window.news = [], fixture.on((...args) => news.push(args)))')
    await app.run((_electron, window) => {
      // Each number travels twice, by itself and inside an object. Compared with its index on
      // arrival, it reveals a message that was lost, doubled or overtaken.
      for (let number = 0; number < 50; number++) window.webContents.send('news', number, { number })
    })
    await expect.poll(() => inPage('news.length')).toBe(50)
    expect(
      await inPage('news.every(([number, record], index) => number === index && record.number === index)'),
    ).toBe(true)
  })

  test('cross between preload and page by Electron’s rules', async () => {
    expect(await inPage('crossings()')).toEqual({
      frozen: true,
      resultFrozen: false,
      replaceable: false,
      listenersSame: false,
      ownFunctionBack: true,
      made: { name: 'cat', prototype: true, speak: 'undefined' },
      failure: 'Error: Too far',
      symbol: false,
      later: [5, 2],
    })
  })
})

test('a page seeks in a long sound of the application’s own scheme', async () => {
  expect(await inPage(`seek('fixture://sound')`)).toEqual([480, 475])
})

test('the application decides about the microphone', async () => {
  // Asked before a handler is set, when the microphone is still granted. The handler set next
  // refuses everything, and stays for the tests that follow.
  expect(await inPage('microphone()')).toBe(1)
  await app.run(({ session }) =>
    session.defaultSession.setPermissionRequestHandler((_c, _p, answer) => answer(false)),
  )
  expect(await inPage('microphone()')).toBe('NotAllowedError')
})

test('a person answers a dialog or dismisses it, and presses shortcuts', async () => {
  const open = () => app.run(({ dialog }) => dialog.showOpenDialog({ title: 'Which?' }))
  // This answer serves one dialog only. The second finds none waiting and counts as dismissed.
  app.person.answer('dialog.showOpenDialog', { canceled: false, filePaths: ['/a'] })
  expect(await open()).toEqual({ canceled: false, filePaths: ['/a'] })
  expect(await open()).toEqual({ canceled: true, filePaths: [] })
  const message = { message: 'Sure?', buttons: ['Delete', 'Cancel'] }
  const asked = app.run(({ dialog }, _window, options) => dialog.showMessageBox(options), message)
  // Dismissing the box gives the index of `Cancel`, which is 1 here, and not that of the first
  // button.
  expect((await asked).response).toBe(1)

  // Not awaited here, since it resolves only when the keys are pressed.
  const pressed = app.run(
    ({ globalShortcut }) =>
      new Promise<string>(resolve => globalShortcut.register('Alt+K', () => resolve('pressed'))),
  )
  // Does nothing but go to the main process and back, so that the shortcut is registered before it
  // is pressed.
  await app.run(() => {})
  app.person.act('globalShortcut.press', { accelerator: 'Alt+K' })
  expect(await pressed).toBe('pressed')
})

test('what Electron refuses is refused: closed windows, keys without a name, and what comes too late', async () => {
  const refusals = await app.run(async ({ BrowserWindow, globalShortcut, protocol }) => {
    const window = new BrowserWindow({ show: false })
    const { webContents } = window
    // Asks for the bounds while `closed` is being announced, when the window already counts as
    // destroyed. The callback may name `refusalOf` before its declaration, because it runs only
    // with `destroy()` further down.
    const during = new Promise<string>(resolve =>
      window.once('closed', () => resolve(refusalOf(() => window.getBounds()))),
    )
    // Turns both outcomes into text, so that an unexpected answer shows up in the comparison as
    // clearly as an error.
    const refusalOf = (work: () => unknown) => {
      try {
        return `answered ${work()}`
      } catch (error) {
        return String(error)
      }
    }
    window.destroy()
    return [
      await during,
      refusalOf(() => window.webContents),
      refusalOf(() => webContents.send('late')),
      refusalOf(() => window.isDestroyed()),
      refusalOf(() => globalShortcut.isRegistered('ArrowDown')),
      refusalOf(() => globalShortcut.isRegistered('Shift')),
      refusalOf(() => globalShortcut.isRegistered('CommandOrControl+Plus')),
      refusalOf(() => protocol.registerSchemesAsPrivileged([])),
    ]
  })
  const destroyed = 'TypeError: Object has been destroyed'
  // Even a destroyed window still answers `isDestroyed`. Electron calls the arrow key `Down`, not
  // `ArrowDown`, and `Shift` alone is no complete shortcut, whereas `Plus` is a valid name that
  // simply isn't registered.
  expect(refusals).toEqual([
    ...[destroyed, destroyed, destroyed, 'answered true'],
    ...[expect.stringContaining('conversion failure'), expect.stringContaining('conversion failure')],
    ...['answered false', expect.stringContaining('before app is ready')],
  ])
})

test.skipIf(isElectronWanted)('no native module hands over memory of its own, as in Electron', async () => {
  const main = join(home.path, 'addon.mjs')
  // Resolved here and written into the script as a full path, because the script lies in the
  // temporary home, from where the package wouldn't be found.
  const robot = createRequire(import.meta.url).resolve('robotjs')
  // The script starts itself a second time with `inner`, and only that child captures the screen.
  // So the rule has to hold in forked processes too, not only in the first one.
  writeFileSync(
    main,
    `import { fork } from 'node:child_process'
import { createRequire } from 'node:module'
if (process.argv[2] !== 'inner') fork(import.meta.filename, ['inner']).on('exit', () => process.exit())
else {
  const { screen, setXDisplayName } = createRequire(import.meta.url)(${JSON.stringify(robot)})
  // By itself, it takes the first display, which can be that of a desktop.
  setXDisplayName(process.env.DISPLAY)
  screen.capture(0, 0, 9, 9)
}`,
  )
  const display = await startDisplay()
  expect(await runToEnd({ main, home, env: display.env })).toMatchObject({
    output: expect.stringContaining('External buffers are not allowed'),
  })
  display.end()
})

test.skipIf(isElectronWanted)(
  'where Wayland brings X11 along, the windows are placed where the application wants them',
  async () => {
    const display = await startDisplay()
    const home = emptyHome()
    // Describes a Wayland session while the display's own variables still offer X11, as on a
    // desktop that has both.
    const session = { XDG_SESSION_TYPE: 'wayland', WAYLAND_DISPLAY: 'wayland-0', XDG_RUNTIME_DIR: home.path }
    const running = await startFixture(home, { ...display.env, ...session, DUVEVOV_HEADLESS: '' })
    await running.run((_electron, window) => window.setBounds({ x: 30, y: 40, width: 640, height: 480 }))
    const place = () => running.page.evaluate('[screenX, screenY, innerWidth, innerHeight]')
    await expect.poll(place).toEqual([30, 40, 640, 480])
    // What is still opening when its user comes back to the window below doesn't stay behind that.
    const seen = await running.run(async ({ BrowserWindow, desktopCapturer }, parent) => {
      const settled = () => new Promise(resolve => setTimeout(resolve, 500))
      const place = { x: 100, y: 100, width: 300, height: 200 }
      const window = new BrowserWindow({ parent, show: false, ...place })
      await window.loadURL('data:text/html,<body style="background:red">')
      // The user leaves the parent and comes back to it before the new window appears. The pauses
      // let each change of focus take effect.
      parent.blur()
      await settled()
      parent.focus()
      await settled()
      window.showInactive()
      const thumbnailSize = { width: 1600, height: 900 }
      const [screen] = await desktopCapturer.getSources({ types: ['screen'], thumbnailSize })
      // The bitmap has four bytes for each pixel and 1600 pixels in a row, so this is the offset
      // of column 250 in row 200: 4 × 320,250 = 1,281,000. The window covers columns 100 to 400
      // and rows 100 to 300, which makes this its centre, provided that the thumbnail has the size
      // of the screen.
      const middle = 4 * (1600 * 200 + 250)
      return [...(screen?.thumbnail.toBitmap().subarray(middle, middle + 3) ?? [])]
    })
    // The bytes come as blue, green, red, so this is the red page and not the window below.
    expect(seen).toEqual([0, 0, 255])
    await running.quit()
    display.end()
    home.remove()
  },
)

test('a wish to start again reaches the person', async () => {
  await app.run(electron => electron.app.relaunch())
  await expect.poll(() => app.person.notices.at(-1)?.kind).toBe('app.relaunch')
})

test('a second start reports to the first and ends', async () => {
  // Using the same home makes this a second instance of the running application. It has to end by
  // itself with 0, while the first one reports it in its output.
  expect(await runToEnd({ main: FIXTURE, home })).toMatchObject({ status: 0 })
  await expect.poll(app.output).toContain('second-instance')
})

test.skipIf(isElectronWanted)('a browser that is missing, fails or dies is told in a sentence', async () => {
  const home = emptyHome()
  // Each start names another program as the browser: first a path that doesn't exist, then a
  // script that ends with status 7 at once.
  const start = (DUVEVOV_BROWSER: string) => runToEnd({ main: FIXTURE, home, env: { DUVEVOV_BROWSER } })
  expect(await start('/nowhere')).toMatchObject({
    status: 1,
    output: expect.stringContaining('not a program'),
  })
  const failing = home.inside('failing')
  writeFileSync(failing, '#!/bin/sh\nexit 7\n', { mode: 0o755 })
  expect(await start(failing)).toMatchObject({ status: 1, output: expect.stringContaining('status 7') })

  const running = await startFixture(home)
  const browser = await running.page.context().browser()?.newBrowserCDPSession()
  // The browser dies before it can reply, so the command fails. That is expected, and must not end
  // the test as an unhandled rejection.
  browser?.send('Browser.crash').catch(() => {})
  expect(await running.ended).toBe(1)
  expect(running.output()).toContain('The browser that showed the windows has ended')
  home.remove()
})

// Has to stay last, as it ends the shared application and leaves none running.
test('after a kill it starts again at once with what the pages stored, and quits in order', async () => {
  await inPage(`localStorage.setItem('kept', 'yes')`)
  // The browser writes it to the disk a little later, so this waits until it has ended.
  await app.page.context().browser()?.close()
  expect(await app.quit()).toBe(0)
  // The output ends with a line break, so the last piece after splitting is empty. The three
  // before it are the events of quitting, in their order.
  expect(app.output().split('\n').slice(-4)).toEqual(['before-quit', 'will-quit', 'quit', ''])

  app = await startFixture(home)
  expect(await inPage(`localStorage.getItem('kept')`)).toBe('yes')
  // A kill leaves no time to tidy up, so the next start on the same home has to cope with whatever
  // remains there.
  await app.kill()
  app = await startFixture(home)
  expect(await app.quit()).toBe(0)
  // Looks through the command lines of all processes for the path of this home. None may be left,
  // neither from the kill nor from the ordinary end.
  const left = execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' }).split('\n')
  expect(left.filter(command => command.includes(home.path))).toEqual([])
})
