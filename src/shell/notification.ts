import { spawn } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import type { Notification as ElectronNotification, NotificationConstructorOptions } from 'electron'
import { createEvent } from './event.ts'
import { platform } from './host.ts'
import { hasPerson, onAct, tell } from './person.ts'
import { requireReady } from './ready.ts'
import { comeBack } from './window/fleet.ts'

type Served = Pick<ElectronNotification, 'title' | 'body' | 'silent' | 'show'>

/** Only the application keeps a notification. As in Electron, a click on one that it has dropped is lost. */
let latest: WeakRef<Notification> | undefined

export class Notification extends EventEmitter implements Served {
  title: string
  body: string
  silent: boolean

  constructor({ title = '', body = '', silent = false }: NotificationConstructorOptions = {}) {
    super()
    requireReady('Cannot create Notification before app is ready')
    this.title = title
    this.body = body
    this.silent = silent
  }

  show(): void {
    latest = new WeakRef(this)
    const { title, body, silent } = this
    if (hasPerson()) tell('notification.show', { title, body, silent })
    else if (platform === 'linux') this.#showOnDesktop()
    else return void setImmediate(() => this.#fail('a browser’s application has no notifications here'))
    this.emit('show', createEvent())
  }

  /**
   * Shows the notification with a program of the desktop. That runs until the notification is gone, and prints how the
   * person has ended it.
   */
  #showOnDesktop(): void {
    const action = ['--action=default=Open', '--wait']
    const child = spawn('notify-send', [...action, '--', this.title, this.body], {
      stdio: ['ignore', 'pipe', 'ignore'],
    })
    let answer = ''
    child.stdout.on('data', piece => (answer += piece))
    // One that is missing ends, too.
    child.once('error', () => {})
    child.once('close', status => {
      // Older ones don't know these options and show nothing.
      if (status !== 0)
        return this.#fail('notify-send is missing, too old, or finds no service that shows it')
      this.emit(answer.trim() === 'default' ? 'click' : 'close', createEvent())
    })
    child.unref()
  }

  #fail(reason: string): void {
    this.emit('failed', createEvent(), reason)
  }
}

onAct('notification.click', () => {
  comeBack()
  // What was looked at is kept until now.
  setImmediate(() => {
    setFlagsFromString('--expose-gc')
    runInNewContext('gc')()
    latest?.deref()?.emit('click', createEvent())
  })
})
onAct('notification.fail', () => latest?.deref()?.emit('failed', createEvent(), 'the system refuses it'))
// On Windows, it is still in the list of those that were missed, and can be clicked there.
onAct('notification.timeOut', () => latest?.deref()?.emit('close', createEvent({ reason: 'timedOut' })))
