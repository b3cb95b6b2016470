import { writeFileSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import type { Page } from 'playwright-core'
import { copyApplication } from '../copyApplication.ts'
import type { Home } from '../home.ts'

interface Asked {
  readonly id: number
  readonly cmd: string
  readonly ref: number
  readonly action: string
  readonly text: string
  readonly expect: string
}

/** Hands on what it is asked, and what the test answers, until its input closes. */
const program = (port: number) => `#!/bin/bash
exec 3<>/dev/tcp/127.0.0.1/${port}
echo "{\\"pid\\": $$}" >&3
cat <&3 &
cat >&3
kill $!
`

/**
 * Stands in for `tvk-dispatch`, in a copy of the application that has it. The window of the other application is a
 * real page, and what would be pressed on a Mac is pressed there. While there is none, it keeps silent.
 */
export async function installDispatcher(home: Home) {
  const other: { page: Page | null } = { page: null }
  let pid = 0
  const server = createServer(socket => {
    socket.on('error', () => {})
    createInterface(socket).on('line', async line => {
      const asked: Asked & { readonly pid?: number } = JSON.parse(line)
      if (asked.pid) pid = asked.pid
      if (!other.page) return
      const answer = await carryOut(other.page, asked).catch(error => ({ ok: false, error: String(error) }))
      socket.write(`${JSON.stringify({ id: asked.id, ...answer })}\n`)
    })
  })
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  const { main, resources } = copyApplication(home)
  const path = join(resources, 'tvk-dispatch')
  writeFileSync(path, program((server.address() as AddressInfo).port), { mode: 0o755 })
  return {
    other,
    path,
    pid: () => pid,
    main,
    end: () => void server.close(),
  }
}

async function carryOut(page: Page, { cmd, ref, action, text, expect }: Asked) {
  const controls = page.locator('button, input')
  if (cmd === 'axSnapshot') {
    const elements = await controls.evaluateAll(all =>
      all.map((control, index) => ({
        ref: index,
        role: control.matches('input') ? 'AXTextField' : 'AXButton',
        name: control.ariaLabel ?? control.textContent ?? '',
        enabled: !control.matches(':disabled'),
      })),
    )
    return { ok: true, elements }
  }
  if (cmd !== 'axPerform') return { ok: false, error: `unknown command ${cmd}` }
  const control = controls.nth(ref)
  const name = await control.evaluate(each => each.ariaLabel ?? each.textContent)
  if (name !== expect) {
    return {
      ok: false,
      error: `the window changed — control ${ref} is now '${name}', not '${expect}'. Nothing was done.`,
    }
  }
  await (action === 'setValue' ? control.fill(text) : control.click())
  return { ok: true, performed: `${action} ${name}` }
}
