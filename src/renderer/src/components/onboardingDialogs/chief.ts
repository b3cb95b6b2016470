/** The ways in which the chief can speak. The first is the default. */
export const CHIEF_STYLES = ['warm', 'concise', 'professional'] as const

/** What the chief asks before the first conversation. The names are those under which the answers are stored. */
export const CHIEF_QUESTIONS = {
  q1: 'What should Kaelo keep in mind about your priorities?',
  q2: 'How do you prefer updates — brief summaries or detailed context?',
  q3: 'Anything else about how you work?',
} as const
