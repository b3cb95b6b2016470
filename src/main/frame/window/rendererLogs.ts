import { readFileSync } from 'node:fs'
import { SourceMap } from 'node:module'
import { join } from 'node:path'
import { app, type BrowserWindow } from 'electron'
import { printAndLog } from '../storage/index.ts'

/** Names of the pages' console levels by number. */
export const LEVEL_NAMES = ['verbose', 'info', 'warn', 'error'] as const

const LEVELS = { debug: 0, info: 1, warning: 2, error: 3 } as const

/**
 * What is as it should be, and stays in the page's console: the files of the wake phrase may be missing, and the page
 * says so where they are needed; of two controls with one id, the later is the one to drive.
 */
const EXPECTED =
  /\/detector\/(?:melspectrogram|embedding_model|hey_\w+)\.onnx Failed to load resource| \[uiControl\] duplicate /

/** Copies the console of a window's page into the main log; ordinary lines only in development or on demand. */
export function attachRendererLogForwarder(window: BrowserWindow, source: string): void {
  const wish = process.env.TAVIK_RENDERER_LOGS
  const ordinary = wish === '1' || (wish !== '0' && !app.isPackaged)
  console.log(
    `[Renderer] log forwarder attached — source=${source} info-tier=${ordinary ? 'ON' : 'OFF'} ` +
      `TAVIK_RENDERER_LOGS=${wish ?? 'unset'} packaged=${app.isPackaged}`,
  )
  window.webContents.on('console-message', ({ level, message, lineNumber, sourceId }) => {
    if (EXPECTED.test(`${sourceId} ${message}`)) return
    const number = LEVELS[level]
    if (number >= 2) {
      const file = sourceId.split('/').at(-1) || '?'
      const text = `[${LEVEL_NAMES[number]}] ${message} (${file}:${lineNumber})`
      printAndLog('log', `[renderer:${source}] ${withSources(text)}`)
    } else if (ordinary) {
      console.log(`[renderer:${source}] ${message}`)
    }
  })
}

/** A place in a script of the build, as errors name it. If nobody has caught the error, the column is missing. */
const PLACE = /(?:(?:https?|file):\/\/[^\s()]*\/)?([\w-]+\.js):(\d+)(?::(\d+))?/g
const END_OF_LINE = 1000

/** An error's text with places in the sources in place of those in the build. */
function withSources(text: string): string {
  return text.replace(PLACE, (place, script: string, line: string, column?: string) => {
    const found = mapOf(script)?.findEntry(Number(line) - 1, Number(column ?? END_OF_LINE) - 1)
    if (!found || !('originalSource' in found)) return place
    return `${found.originalSource.replace(/^(?:\.\.\/)+/, '')}:${found.originalLine + 1}`
  })
}

const maps = new Map<string, SourceMap | null>()

function mapOf(script: string): SourceMap | null {
  const known = maps.get(script)
  if (known !== undefined) return known
  let map: SourceMap | null = null
  try {
    const file = join(app.getAppPath(), 'out', 'renderer', 'assets', `${script}.map`)
    map = new SourceMap(JSON.parse(readFileSync(file, 'utf8')))
  } catch {
    // The script isn't ours, or the build has no maps.
  }
  maps.set(script, map)
  return map
}
