const OPENING = words('open|show|display|visit|go to|navigate to|bring up|pull up')

const INTERACTION = words(
  'log ?in|sign ?in|sign ?up|fill|click|type|enter|submit|download|upload|buy|purchase|order|checkout|scroll|' +
    'search for|search the|search within|drag|select|press|install|delete|post|reply|comment|compose|draft|write|' +
    'add|edit|update|save|rename|summarize|insert|create',
)

const HOST = /(?<![a-z0-9.-])(?:https?:\/\/|www\.)?[a-z0-9][a-z0-9-]*(?:\.[a-z0-9][a-z0-9-]*)+\b/gi

/** "open report.pdf" means a file, not a site. */
const FILE_ENDING =
  /\.(pdf|docx?|xlsx?|pptx?|txt|md|csv|zip|dmg|pkg|key|numbers|pages|rtf|mov|mp4|png|jpe?g|gif|heic|app)$/i

/** Whether a goal asks for nothing but to see a web site. */
export const isPureOpenSiteGoal = (goal: string): boolean =>
  OPENING.test(goal) && !INTERACTION.test(goal) && (goal.match(HOST) ?? []).some(isWebHost)

const isWebHost = (token: string) => /^(https?:\/\/|www\.)/i.test(token) || !FILE_ENDING.test(token)

function words(alternatives: string): RegExp {
  return new RegExp(`\\b(?:${alternatives})\\b`, 'i')
}
