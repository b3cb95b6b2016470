/*
 * Connects the update library's events with the page and the user's requests. The start loads the
 * client, sets its feed and attaches listeners and handlers before the first check, so that no
 * early result is lost. A newer version is downloaded at once or announced, depending on the
 * setting. A finished download is staged for the next restart, and then the user is asked now,
 * later or not at all. Background failures only reach the log, while a failed check or download
 * that the user requested is also answered with a reason.
 */
import { app } from 'electron'
import { address } from '../addresses/index.ts'
import { ExplainedError, messageOf } from '../errors/index.ts'
import { handleOk, onReport, push } from '../messages/index.ts'
import { getMainWindow } from '../window/index.ts'
import { mayEnd } from '../work/index.ts'
import { type FoundUpdate, loadUpdateClient, type UpdateClient } from './client.ts'
import { stageUpdate } from './restart.ts'
import { formatUpdateSize } from './size.ts'
import { isNewerVersion } from './version.ts'

const AUTO_UPDATE_ENABLED = true
const UPDATE_FEED_URL = address('updates')
const DEFERRAL_MS = 120_000

interface Options {
  readonly log: (message: string) => void
  readonly isBusy: () => boolean
  /** Whether updates install without asking. It is asked at every decision, since the user can change it. */
  readonly isAutomatic: () => boolean
  /**
   * What is left out here and below falls back to the constants above, the packaged state, the
   * real library and the running version. Tests pass their own.
   */
  readonly enabled?: boolean
  readonly isInstalled?: boolean
  readonly loadClient?: () => Promise<UpdateClient>
  readonly feed?: string
  readonly version?: string
  readonly deferralMs?: number
}

/**
 * A failed start is a value and no exception, so that the caller can choose a sentence for each
 * reason.
 */
type Start =
  | { readonly started: true }
  | { readonly started: false; readonly reason: 'disabled' | 'dev-build' | 'load-failed' | 'feed-failed' }

export async function initAutoUpdater(options: Options): Promise<Start> {
  const { log, feed = UPDATE_FEED_URL, loadClient = loadUpdateClient } = options
  // With ?? instead of ||, an explicit false wins over the default.
  if (!(options.enabled ?? AUTO_UPDATE_ENABLED)) return { started: false, reason: 'disabled' }
  if (!(options.isInstalled ?? app.isPackaged)) return { started: false, reason: 'dev-build' }
  let client: UpdateClient
  try {
    client = await loadClient()
  } catch (error) {
    log(`[autoUpdate] the update client could not be loaded: ${messageOf(error)}`)
    return { started: false, reason: 'load-failed' }
  }
  // A refused feed ends the start before any handler is registered, which leaves 'update:check'
  // free for the caller's own answer.
  try {
    client.setFeedURL(feed)
  } catch (error) {
    log(`[autoUpdate] failed to set the update feed, so no check was made: ${messageOf(error)}`)
    return { started: false, reason: 'feed-failed' }
  }
  log(`[autoUpdate] update feed: ${feed}`)
  // Downloads begin only through downloadUpdate, so that the setting or the user decides. What has
  // been downloaded may still install when the application quits.
  client.autoDownload = false
  client.autoInstallOnAppQuit = true
  followClient(client, options)
  registerClientHandlers(client, log)
  // This is not awaited, so a slow or failing check doesn't hold up the start. Even offline, the
  // updater counts as started.
  client
    .checkForUpdates()
    .catch(error => log(`[autoUpdate] check failed (silent to user): ${messageOf(error)}`))
  return { started: true }
}

function followClient(client: UpdateClient, options: Options): void {
  const { log, isBusy, isAutomatic, version: running = __APP_VERSION__ } = options
  // Both are shared by the downloads that finish during this run, so that they lead to one prompt
  // at most.
  let hasPrompted = false
  let deferral: NodeJS.Timeout | undefined

  const failed = (error: unknown) =>
    log(`[autoUpdate] check/download failed (silent to user): ${messageOf(error)}`)

  function announce({ version, files }: FoundUpdate): void {
    // The library's offer is compared once more. With 1.0.0 running, an offered 1.0.0 ends here,
    // neither logged nor announced.
    if (!isNewerVersion(running, version)) return
    if (isAutomatic()) {
      log(`[autoUpdate] update ${version} available; auto-update is ON so downloading now`)
      client.downloadUpdate().catch(failed)
      return
    }
    // The first file stands for the whole update. Without files or a size this is null, and the
    // label says 'unknown size'.
    const sizeBytes = files[0]?.size ?? null
    const sizeLabel = formatUpdateSize(sizeBytes)
    log(`[autoUpdate] update ${version} available (${sizeLabel}) — notifying, no download until confirmed`)
    push(getMainWindow(), 'update:available', { version, sizeBytes, sizeLabel })
  }

  function finishDownload({ version }: FoundUpdate): void {
    const decision = decideOnUpdateDownloaded({ version, running, isAutomatic, isBusy })
    // This comes before the prompt and also covers the silent and the deferred case, so that a
    // restart through restartApp installs the update whether or not the user was asked.
    if (decision !== 'ignore') stageUpdate(() => client.quitAndInstall())
    switch (decision) {
      case 'ignore':
        log(
          `[autoUpdate] downloaded version ${version} is not newer than the running version ${running} — ignoring, no restart prompt will be shown`,
        )
        break
      case 'install-silently':
        log(
          `[autoUpdate] update ${version} staged; auto-update is ON so it installs on the next quit, no prompt`,
        )
        break
      case 'defer-prompt':
        log(`[autoUpdate] update ${version} downloaded but the app is busy — deferring restart prompt`)
        // ??= keeps a single timer, however many downloads finish while work is under way. Each
        // tick asks isBusy again, by default every two minutes, and the first idle one prompts.
        deferral ??= setInterval(() => {
          if (!isBusy()) prompt(version)
        }, options.deferralMs ?? DEFERRAL_MS)
        break
      case 'prompt-now':
        prompt(version)
    }
  }

  /** Asks the user about an update, once in each run. A later update is installed when the application quits. */
  function prompt(version: string): void {
    // The timer is cleared before the check below, or one that was started after the prompt would
    // tick on without end.
    clearInterval(deferral)
    if (hasPrompted) return
    hasPrompted = true
    log(`[autoUpdate] update ${version} ready — prompting for restart`)
    push(getMainWindow(), 'update:ready', { version })
  }

  client.on('error', failed)
  client.on('update-available', announce)
  client.on('update-downloaded', finishDownload)
}

/**
 * The order counts. A version that isn't newer is dropped whatever the setting, and with automatic
 * updates a busy application makes no difference, since nothing is shown that could disturb.
 */
function decideOnUpdateDownloaded(update: {
  readonly version: string
  readonly running: string
  readonly isAutomatic: () => boolean
  readonly isBusy: () => boolean
}): 'ignore' | 'install-silently' | 'defer-prompt' | 'prompt-now' {
  if (!isNewerVersion(update.running, update.version)) return 'ignore'
  if (update.isAutomatic()) return 'install-silently'
  return update.isBusy() ? 'defer-prompt' : 'prompt-now'
}

function registerClientHandlers(client: UpdateClient, log: Options['log']): void {
  handleOk('update:download', async () => {
    log('[autoUpdate] user confirmed download')
    try {
      await client.downloadUpdate()
    } catch (error) {
      log(`[autoUpdate] user-confirmed download failed: ${messageOf(error)}`)
      // The log has the whole message, and the user reads only its first line: '404' and headers
      // below it become 'could not be downloaded (404)'.
      throw new ExplainedError(`The update could not be downloaded (${reasonOf(error)}). Try again later.`)
    }
  })
  handleOk('update:check', async () => {
    log('[autoUpdate] manual check requested')
    try {
      await client.checkForUpdates()
    } catch (error) {
      log(`[autoUpdate] manual check failed: ${messageOf(error)}`)
      throw new ExplainedError(`DuvevOV could not look for updates (${reasonOf(error)}). Try again later.`)
    }
  })
  // While work is under way, mayEnd can ask the user, and a refusal leaves everything as it was.
  // Otherwise the client installs at once, without the delay of restartApp.
  onReport('update:restartNow', async () => {
    if (!(await mayEnd('restart'))) return
    log('[autoUpdate] user confirmed restart — quitting to install')
    client.quitAndInstall()
  })
}

/** The first line of an error. The library adds whole responses below it. */
const reasonOf = (error: unknown) => messageOf(error).split('\n', 1)[0]
