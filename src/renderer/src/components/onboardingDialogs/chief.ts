/** How the chief can speak. The first is how it does without being told. */
export const CHIEF_STYLES = ['warm', 'concise', 'professional'] as const

/** What it asks the user before the first conversation, by the names under which the answers are stored. */
export const CHIEF_QUESTIONS = {
  q1: 'What should Kaelo keep in mind about your priorities?',
  q2: 'How do you prefer updates — brief summaries or detailed context?',
  q3: 'Anything else about how you work?',
} as const
