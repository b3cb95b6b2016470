/*
 * Runs an X server without a screen and opens browser windows on it. The server reports its
 * display number first, and from that comes the `env` which puts a program on this display. The
 * caller has to call `end`, or the server goes on running.
 */
import { spawn } from 'node:child_process'
import { chromium } from 'playwright-core'
import { findBrowser } from '../src/shell/browser/find.ts'

/** Starts an invisible display with its own pointer and keys. */
export async function startDisplay(size = '1600x900') {
  // With `-displayfd 3` the server picks a free number itself and writes it to the fourth entry of
  // `stdio`.
  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', `${size}x24`, '-nolisten', 'tcp'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  const number = await new Promise<string>((resolve, reject) => {
    server.stdio[3]?.once('data', piece => resolve(String(piece).trim()))
    server.once('error', reject)
    server.once('exit', () => reject(new Error('Xvfb ended at once.')))
  })
  const env = { DISPLAY: `:${number}`, WAYLAND_DISPLAY: '', XDG_SESSION_TYPE: 'x11' }
  return {
    env,
    /** Opens another application: a real window with this page, in the upper left corner. */
    async open(html: string, width = 800, height = 600) {
      const browser = await chromium.launch({
        executablePath: findBrowser(),
        headless: false,
        args: ['--no-sandbox', '--window-position=0,0', `--window-size=${width},${height}`],
        env: { ...process.env, ...env },
      })
      // Without a fixed viewport the page takes the size of its window.
      const page = await browser.newPage({ viewport: null })
      await page.setContent(html)
      return { page, close: () => browser.close() }
    },
    end: () => void server.kill('SIGKILL'),
  }
}
