import type { App } from './app.ts'
import { startDisplay } from './display.ts'
import { type Ending, failed, startTools } from './tools.ts'

/**
 * A Windows computer with a browser that fills an invisible display. Pointer, keys and pictures are real. A program in
 * place of PowerShell tells what windows there are.
 */
export async function startWindows(html: string, processName = 'chrome') {
  const display = await startDisplay('1920x1080')
  const { page, close } = await display.open(html, 1920, 1080)
  /** `ours` is the application, once a story has told of it: its windows can be in front of the browser's. */
  const desk: { front: string; ours?: App } = { front: 'duvevov' }
  /** The height of the browser's own bars, which lie above the page. */
  const top = await page.evaluate(() => outerHeight - innerHeight)

  async function run(_name: string, args: readonly string[]): Promise<Ending> {
    const script = Buffer.from(String(args.at(-1)), 'base64').toString('utf16le')
    const window = { processName, pid: 4242, title: await page.title() }
    const bounds = { x: 0, y: 0, width: 1920, height: 1080, visible: true }
    if (script.includes('ConvertTo-Json -Compress -InputObject'))
      return { output: JSON.stringify([{ ...window, ...bounds }]) }
    const [, x, y] = /::At\((-?\d+), (-?\d+)\)/.exec(script) ?? []
    if (x) {
      const isOurs = desk.ours?.isRunning() && (await desk.ours.person.isOver(Number(x), Number(y)))
      return { output: JSON.stringify({ pid: isOurs ? desk.ours?.pid : window.pid }) }
    }
    if (script.includes('::SetForegroundWindow(')) {
      desk.front = processName
      desk.ours?.person.act('app.leave')
      return { output: '{"ok":true}' }
    }
    if (!script.includes('$window = [TvkWindows]::GetForegroundWindow()')) return failed('No such command.')
    const ours = desk.ours?.isRunning() ? await desk.ours.person.look() : []
    const isOurs = desk.front !== processName || ours.some(({ isFocused }) => isFocused)
    const front = isOurs ? { processName: 'duvevov', pid: desk.ours?.pid ?? 1, title: 'DuvevOV' } : window
    return { output: JSON.stringify(front) }
  }
  const tools = await startTools(['System32/WindowsPowerShell/v1.0/powershell.exe'], run)
  return {
    desk,
    page,
    top,
    env: { ...display.env, ...tools.env },
    async end() {
      tools.end()
      await close()
      display.end()
    },
  }
}
