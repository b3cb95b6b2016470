import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { delimiter, dirname, join } from 'node:path'

/** How a tool ends. The text of a failure goes to its standard error. */
export interface Ending {
  readonly output?: string
  readonly status?: number
}

export const failed = (words: string): Ending => ({ output: `${words}\n`, status: 1 })

/**
 * Sends its arguments to the test, and ends as that tells it. This is a shell script, since Node would take longer to
 * start than the tool to run.
 */
const program = (name: string, port: number) => `#!/bin/bash
exec 3<>/dev/tcp/127.0.0.1/${port}
printf '%s\\0' ${name} $# "$@" >&3
read -r status <&3
if [ "$status" = 0 ]; then cat <&3; else cat <&3 >&2; fi
exit "$status"
`

/**
 * Creates programs with these names that do what the test says. The application has to be started with this `env`.
 * Those of Windows are given by their path in its folder.
 */
export async function startTools(
  names: readonly string[],
  run: (name: string, args: readonly string[]) => Promise<Ending>,
) {
  const server = createServer(socket => {
    let asked = ''
    socket.on('data', async piece => {
      asked += piece
      const [name = '', count, ...args] = asked.split('\0')
      if (args.length <= Number(count)) return
      const { output = '', status = 0 } = await run(name, args.slice(0, -1)).catch(error =>
        failed(String(error)),
      )
      socket.end(`${status}\n${output}`)
    })
    socket.on('error', () => {})
  })
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  const { port } = server.address() as AddressInfo

  const folder = mkdtempSync(join(tmpdir(), 'duvevov-tools-'))
  for (const name of names) {
    mkdirSync(dirname(join(folder, name)), { recursive: true })
    writeFileSync(join(folder, name), program(name, port))
    chmodSync(join(folder, name), 0o755)
  }
  return {
    env: { PATH: `${folder}${delimiter}${process.env.PATH}`, SystemRoot: folder },
    end() {
      server.close()
      rmSync(folder, { recursive: true })
    },
  }
}
