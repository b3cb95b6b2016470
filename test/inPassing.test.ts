/*
 * Has a scripted model answer the user's messages and checks that the outcome fits what the user
 * meant, even where the model's action leaves something out. Replies are queued in the order in
 * which they will be asked for, so they must be set before each message. Some are functions that
 * look at the request, and thus answer only from what the application has shown to the model.
 */
import { expect } from 'vitest'
import { action, meetKaelo, say, talk } from './chief.ts'
import { hire } from './hire.ts'
import { signIn } from './signIn.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'
import { draw } from './workflow.ts'

const { addresses, ollama } = await startVendors()
const story = storyWith(() => ({ addresses }))

const WISHES = 'Write 200 words.\nBe friendly.\nName no prices.\nSign it “The lamp shop”.'

story('what the user says in passing is done as they meant it', async ({ app }) => {
  const main = await app.window()
  const { query } = app.home
  await hire(main, { Mira: 'autonomous', Otto: 'autonomous', Vera: 'autonomous' })
  await main.waitForControl('authRing.authenticate')
  await signIn(main)
  await meetKaelo(main)
  const ask = async (message: string, answer: string) => {
    await say(main, message)
    await talk(main).getByText(answer).waitFor({ timeout: 60_000 })
  }

  const steps = [{ name: 'Write it', agent: 'Mira', instructionTemplate: WISHES }]
  await draw(main, 'Newsletter', steps)
  ollama.next(
    action('workflow.read', { workflow: 'Newsletter' }),
    ({ body }) => {
      // Whatever the model has been shown of the step is all that it can repeat.
      const [, whole = ''] =
        /Its whole instruction:\n([\s\S]*?lamp shop”\.)/.exec(body.messages.at(-1).content) ?? []
      // If the instruction was not shown in full, the pattern finds nothing and only the new
      // sentence is sent. The stored text then lacks the four lines of wishes, and the check below
      // fails.
      const instruction = `${whole}\nMention our opening hours.`
      return action('workflow.updateStep', { workflow: 'Newsletter', stepId: 'Write it', instruction })
    },
    'It does.',
  )
  await ask('Let the newsletter also mention our opening hours', 'It does.')
  expect(query('SELECT instruction_template AS text FROM workflow_steps')).toEqual([
    { text: `${WISHES}\nMention our opening hours.` },
  ])

  // The action names no agent; only the user's message mentions Otto. The task must still be his,
  // and be the only one.
  ollama.next(action('task.dispatch', { request: 'Write an offer' }), 'Here is the offer.', 'He writes it.')
  await ask('Have Otto write an offer', 'He writes it.')
  expect(query('SELECT agent_name AS agent FROM tasks')).toEqual([{ agent: 'Otto' }])

  // The view shows one project's notes, and the answer stands in none of them.
  await main.page.evaluate(async () => {
    const { context, memoryVault, projects } = window.tavik
    // The note is saved before the project exists and so doesn't belong to it.
    await memoryVault.writeManual({ text: 'The boiler has the code 4711' })
    const made = await projects.create({ name: 'Lamps' })
    await context.set(made.ok ? made.project.id : null)
    location.reload()
  })
  await main.waitForControl('authRing.authenticate')
  await signIn(main)
  await main.show('memory')
  await main.click('app.notes-of-project')
  // Answers with the code only if the search result contains it. Otherwise the awaited text never
  // appears and the wait runs out.
  ollama.next(action('memory.search', { query: 'boiler' }), ({ body }) =>
    body.messages.at(-1).content.includes('4711') ? 'It is 4711.' : 'No note says so.',
  )
  await ask('What is the boiler’s code?', 'It is 4711.')
})
