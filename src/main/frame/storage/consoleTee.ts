import { asText, withoutSecrets } from '../errors/index.ts'
import { appendLine, logToDisk } from './log.ts'

const LEVELS = [
  { level: 'log', tag: '' },
  { level: 'warn', tag: '[warn] ' },
  { level: 'error', tag: '[error] ' },
] as const

let installed = false
let isLogged = false

/** Copies the console into a log file; TAVIK_MAIN_LOG "warn" leaves out ordinary lines, "off" copies nothing. */
export function installMainConsoleTee(resolveLogPath: () => string | null | undefined): void {
  if (installed) return
  installed = true
  const wanted = process.env.TAVIK_MAIN_LOG
  for (const { level, tag } of LEVELS) {
    if (wanted === 'off' || (wanted === 'warn' && level === 'log')) continue
    const print = console[level]
    console[level] = (...values: unknown[]) => {
      const texts = values.map(asText)
      print.apply(
        console,
        values.map((value, index) => safely(value, texts[index])),
      )
      if (isLogged) return
      try {
        const logPath = resolveLogPath()
        if (logPath) appendLine(logPath, `${new Date().toISOString()} ${tag}${texts.join(' ')}`)
      } catch {}
    }
  }
}

/** Prints a line and writes it into the application log: once, and whatever TAVIK_MAIN_LOG says. */
export function printAndLog(level: 'log' | 'warn' | 'error', line: string): void {
  logToDisk(line)
  isLogged = true
  try {
    console[level](line)
  } finally {
    isLogged = false
  }
}

/** Leaves a printed value as it is, unless it holds a secret. */
function safely(value: unknown, text = ''): unknown {
  const safe = withoutSecrets(text)
  return safe === text ? value : safe
}
