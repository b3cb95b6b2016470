/*
 * Collects the results of the start-up checks in memory and gives them to the pages in two ways:
 * each one is broadcast as it comes in, and the whole list can be requested by a page that opened
 * later. `reportBootComplete` closes the sequence by setting `totalMs`, which also serves as the
 * sign that start-up is done.
 */
import type { BootCheck, BootState } from '../../../contract/index.ts'
import { broadcastToRenderer, handle } from '../../frame/messages/index.ts'
import { getAppPref, setAppPref } from '../../frame/storage/index.ts'

/**
 * The start of the process, not of this module. With an uptime of 2.5 seconds this lies 2500 ms
 * back, so a check reported 100 ms later gets `atMs` 2600.
 */
const startedAt = Date.now() - process.uptime() * 1000
const sinceStart = () => Math.round(Date.now() - startedAt)

const checks: BootCheck[] = []
let totalMs = 0

/** `totalMs` stays 0 until start-up has reached its end. */
export const bootState = (): Omit<BootState, 'cascadeEnabled'> => ({
  checks: [...checks],
  done: totalMs > 0,
  totalMs,
})

/** Records one check and shows it to every open window. TAVIK_BOOT_FAIL makes the named one fail, to see what happens. */
export function reportBootCheck(name: string, label: string, ok: boolean, detail: string): void {
  const result =
    process.env.TAVIK_BOOT_FAIL === name
      ? {
          ok: false,
          detail: `FORCED FAILURE for verification (real result: ${ok ? 'ok' : 'fail'} — ${detail})`,
        }
      : { ok, detail }
  const check: BootCheck = { name, label, ...result, atMs: sinceStart() }
  checks.push(check)
  console.log(`[Boot] ${check.ok ? 'OK  ' : 'FAIL'} ${label} — ${check.detail} (+${check.atMs}ms)`)
  broadcastToRenderer('boot:check', check)
}

export function reportBootComplete(): void {
  totalMs = sinceStart()
  const failed = checks.filter(check => !check.ok).length
  console.log(`[Boot] complete in ${totalMs}ms — ${checks.length} checks, ${failed} failed`)
  broadcastToRenderer('boot:done', { totalMs })
}

export function registerBootIpc(): void {
  // Only a stored '0' turns the cascade off; with any other value it is on.
  handle('boot:getState', () => ({
    ...bootState(),
    cascadeEnabled: getAppPref('boot_cascade_enabled') !== '0',
  }))
  handle('boot:setCascadeEnabled', enabled => {
    setAppPref('boot_cascade_enabled', enabled ? '1' : '0')
    return enabled
  })
}
