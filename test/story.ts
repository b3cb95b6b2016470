import { type RunnerTestCase, test } from 'vitest'
import { type App, type Options, problemReport, startApp } from './app.ts'
import { emptyHome } from './home.ts'

/**
 * A test of the whole application. `app` is running already and serves all stories of the file; `start` starts
 * another one, for a story that needs it fresh, broken or killed, in a `home` prepared for it if need be. All of
 * them end with the tests.
 */
export const story = storyWith(() => ({}))

/** The same, with the file's application started in a certain way. */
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

/** In order if it can: the browser of a killed application goes on writing into the home folder for a while. */
async function end(app: App): Promise<void> {
  const late = setTimeout(app.kill, 5000)
  await app.quit()
  clearTimeout(late)
  app.home.remove()
}

/** Shows what the application looked like and wrote when a story failed. */
async function explain(task: Readonly<RunnerTestCase>, app: App): Promise<void> {
  if (task.result?.state !== 'fail') return
  const taken = app.isRunning() ? app.pictures(task.name) : Promise.resolve([])
  const pictures = await taken.catch(error => [`none, since ${error.message}`])
  console.log([...pictures.map(path => `Picture: ${path}`), problemReport(app, app.home)].join('\n'))
}
