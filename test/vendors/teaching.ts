import type { Reply } from './reply.ts'
import type { Asked } from './vendor.ts'

interface Part {
  /** Matches the text of requests that want this. */
  readonly asked: RegExp
  readonly answer: (content: string) => string | object
}

interface Lessons {
  /** By module: its addresses. There are two paths with three modules each. */
  readonly plan: readonly (readonly string[])[]
  /** By scenario number: how many of five points the HR agent gives for the answer. */
  readonly points?: (scenario: number) => number
  /** Whether the model thinks first and writes a sentence before its JSON, as small ones do. */
  readonly isChatty?: boolean
  /** What HR answers where it writes a skill. */
  readonly skill?: string
}

const module = (title: string, sourceUrls: readonly string[]) => ({
  title,
  objectives: [`Explains ${title}`],
  practiceTier: 1,
  assessmentDesign: 'Four scenarios',
  threshold: '4/5 scenarios at rubric >=80%',
  sourceUrls,
})

const SKILL = 'Ask for the room first, then name the lamp.\n\nKNOWN BY: energy class, energy classes, lumen*'

const TITLES = ['Basics', 'Daily work', 'Hard cases']

/** The first sentences of the pages in a request, word for word. */
const passagesIn = (content: string) =>
  [...content.matchAll(/^SOURCE (\d+) \(.*\):\n(.*)$/gm)].flatMap(([, source, text = '']) =>
    (text.match(/[^.]{20,}\./g) ?? [])
      .slice(0, 4)
      .map(quote => ({ sourceIndex: Number(source), quote: quote.trim() })),
  )

/**
 * A model that plans curricula, studies and examines. It can be given to `always` of any vendor. `otherwise` answers
 * all other requests.
 */
export function lessons(
  { plan, points = () => 5, isChatty = false, skill = SKILL }: Lessons,
  otherwise: (asked: Asked) => string | Reply = () => 'Fine.',
) {
  const parts: readonly Part[] = [
    {
      asked: /planning a training curriculum/,
      answer: () => ({
        paths: ['path-a', 'path-b'].map((label, path) => ({
          label,
          rationale: 'From easy to hard',
          modules: TITLES.map((title, at) => module(title, plan[path * TITLES.length + at] ?? [])),
        })),
        humanStudyRecommendations: [
          { title: 'The official course', url: 'https://school.example/course', reason: 'Needs a sign-in' },
        ],
      }),
    },
    { asked: /EXTRACTIVE study digest/, answer: content => ({ spans: passagesIn(content) }) },
    { asked: /Write concise study notes/, answer: () => 'My notes: lamps need 40 watts.' },
    { asked: /Write a quiz of exactly 4/, answer: () => '1. Watts?\n2. Volts?\n3. Colour?\n4. Price?' },
    { asked: /Answer the quiz questions/, answer: () => '1. 40\n2. 230\n3. Warm\n4. Ten' },
    { asked: /quiz answers \(hygiene gate\)/, answer: () => "HR graded the learner's answers: 4 of 4" },
    { asked: /the verdict is pass, otherwise fail/, answer: () => 'pass' },
    { asked: /State in one line/, answer: () => 'Quiz hygiene gate passed.' },
    {
      asked: /designing the scenario assessment/,
      answer: () => ({
        scenarios: [1, 2, 3, 4].map(n => ({
          complexity: n,
          prompt: `Scenario ${n}: a customer asks for light.`,
        })),
        criteria: ['Accuracy', 'Completeness', 'Clarity'].map(name => ({
          name,
          description: `How it stands with ${name}`,
          maxPoints: 5,
        })),
      }),
    },
    { asked: /against a LOCKED rubric/, answer: content => grades(content, points) },
    {
      asked: /TARGETED remediation cycle/,
      answer: content => {
        const seen = content.split('already seen:')[1]?.match(/^- /gm)?.length ?? 0
        const prompt = (n: number) => ({ prompt: `Scenario ${100 + seen + n}: a customer complains.` })
        return {
          practice: prompt(0),
          heldOut: prompt(1),
          criteria: [{ name: 'Accuracy', description: 'How it stands with Accuracy', maxPoints: 5 }],
        }
      },
    },
    { asked: /authoring a skill file/, answer: () => skill },
    {
      asked: /(Scenario|Remediation) assessment for module|^Re-training/,
      answer: content => `For scenario ${scenarioIn(content)} I would take the lamp with 40 watts.`,
    },
  ]

  return (asked: Asked): string | Reply => {
    const content: string = asked.body.messages.at(-1).content
    const part = parts.find(each => each.asked.test(content))
    if (!part) return otherwise(asked)
    const answer = part.answer(content)
    if (typeof answer === 'string') return answer
    const json = JSON.stringify(answer)
    return isChatty
      ? {
          thinking: 'The user wants {JSON}, I suppose.',
          text: `Here is what you asked for:\n${json}\nGood luck!`,
        }
      : json
  }
}

const scenarioIn = (content: string) => Number(/Scenario (\d+):/.exec(content)?.[1])

function grades(content: string, points: (scenario: number) => number) {
  const criteria = [...content.matchAll(/^- (.+) \(0-\d+\):/gm)].map(([, name]) => name)
  return {
    scores: criteria.map(criterion => ({ criterion, points: points(scenarioIn(content)) })),
    reasoning: `Scenario ${scenarioIn(content)} is answered from the sources.`,
    overall: 'pass',
  }
}
