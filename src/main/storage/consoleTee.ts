/*
 * Wraps the console's methods so that what they print also goes to a log file, as text with a time
 * in front. The path is asked for at each call, so it may become known late; until then a line is
 * only printed.
 */
import { appendLine } from './log.ts'

const LEVELS = [
  { level: 'log', tag: '' },
  { level: 'warn', tag: '[warn] ' },
  { level: 'error', tag: '[error] ' },
] as const

let installed = false

/** Copies the console into a log file; TAVIK_MAIN_LOG "warn" leaves out ordinary lines, "off" copies nothing. */
export function installMainConsoleTee(resolveLogPath: () => string | null | undefined): void {
  if (installed) return
  // A second call would wrap the wrappers and log each line twice.
  installed = true
  const wanted = process.env.TAVIK_MAIN_LOG
  for (const { level, tag } of LEVELS) {
    if (wanted === 'off' || (wanted === 'warn' && level === 'log')) continue
    const print = console[level]
    console[level] = (...values: unknown[]) => {
      print.apply(console, values)
      try {
        const logPath = resolveLogPath()
        if (logPath) appendLine(logPath, `${new Date().toISOString()} ${tag}${values.map(asText).join(' ')}`)
      } catch {}
    }
  }
}

function asText(value: unknown): string {
  if (typeof value === 'string') return value
  if (value instanceof Error) return `${value.name}: ${value.message}\n${value.stack ?? ''}`
  try {
    // `JSON.stringify` answers undefined for undefined or a function, and throws on a cycle or a
    // bigint.
    return JSON.stringify(value) ?? String(value)
  } catch {
    return String(value)
  }
}
