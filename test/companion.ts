import { spawnSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { createInterface } from 'node:readline'

/** Passes on everything that it is asked, and the test's answers, until its input closes. */
const program = (port: number) => `#!/bin/bash
exec 3<>/dev/tcp/127.0.0.1/${port}
echo "{\\"pid\\": $$}" >&3
cat <&3 &
cat >&3
kill $!
`

/** Replaces a program that comes with the application and gets one request in each line. */
export async function installCompanion<Asked>(
  path: string,
  take: (asked: Asked, answer: (piece: string | Buffer) => void) => void,
) {
  let pid = 0
  const server = createServer(socket => {
    socket.on('error', () => {})
    createInterface(socket).on('line', line => {
      const asked = JSON.parse(line)
      if (asked.pid) pid = asked.pid
      else take(asked, piece => socket.write(piece))
    })
  })
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  writeFileSync(path, program((server.address() as AddressInfo).port), { mode: 0o755 })
  return {
    pid: () => pid,
    /** A process that has ended can still be listed, with the state Z. */
    isRunning: () =>
      /^[^Z]/.test(spawnSync('ps', ['-o', 'stat=', '-p', `${pid}`], { encoding: 'utf8' }).stdout),
    end: () => void server.close(),
  }
}
