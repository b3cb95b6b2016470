import { spawn } from 'node:child_process'
import { EventEmitter } from 'node:events'
import type { Notification as ElectronNotification, NotificationConstructorOptions } from 'electron'
import { createEvent } from './event.ts'
import { platform } from './host.ts'
import { hasPerson, onAct, tell } from './person.ts'
import { requireReady } from './ready.ts'

type Served = Pick<ElectronNotification, 'title' | 'body' | 'silent' | 'show'>

let latest: Notification | undefined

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

  static isSupported(): boolean {
    return hasPerson() || platform === 'linux'
  }

  show(): void {
    latest = this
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

onAct('notification.click', () => latest?.emit('click', createEvent()))
onAct('notification.fail', () => latest?.emit('failed', createEvent(), 'the system refuses it'))
