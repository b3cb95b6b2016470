import { type RunnerTestCase, test } from 'vitest'
import { type App, type Options, problemReport, startApp } from './app.ts'
import { emptyHome } from './home.ts'

/**
 * A test of the whole application. `app` is already running, and all stories in the file share it. `start` starts
 * another one, for a story that needs a new, broken or killed application, or a prepared `home`. All of them are ended
 * after the tests.
 */
export const story = storyWith(() => ({}))

/** As `story`, but the shared application is started with these options. */
export function storyWith(options: () => Options | Promise<Options>) {
  return (
    test
      // biome-ignore lint/correctness/noEmptyPattern: vitest reads from the pattern what a fixture builds on
      .extend('shared', { scope: 'file' }, async ({}, { onCleanup }) => {
        const app = await startApp(await options())
        onCleanup(() => end(app))
        return app
      })
      .extend('app', ({ shared, task }, { onCleanup }) => {
        onCleanup(() => explain(task, shared))
        return shared
      })
      .extend('home', ({ task: _ }, { onCleanup }) => {
        const home = emptyHome()
        onCleanup(home.remove)
        return home
      })
      .extend('start', ({ task }, { onCleanup }) => {
        const apps: App[] = []
        onCleanup(async () => {
          for (const app of apps) await explain(task, app)
          for (const app of apps) await end(app)
        })
        return async (own: Options = {}) => {
          const app = await startApp(own)
          apps.push(app)
          return app
        }
      })
  )
}

/**
 * Ends an application properly, if that is possible. The browser of a killed one would go on writing into the home
 * folder for a while.
 */
async function end(app: App): Promise<void> {
  const late = setTimeout(app.kill, 5000)
  await app.quit()
  clearTimeout(late)
  app.home.remove()
}

/** If a story has failed: prints what the application has written, and where its pictures are. */
async function explain(task: Readonly<RunnerTestCase>, app: App): Promise<void> {
  if (task.result?.state !== 'fail') return
  const taken = app.isRunning() ? app.pictures(task.name) : Promise.resolve([])
  const pictures = await taken.catch(error => [`none, since ${error.message}`])
  console.log([...pictures.map(path => `Picture: ${path}`), problemReport(app, app.home)].join('\n'))
}
