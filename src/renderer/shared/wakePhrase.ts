/** The wake word as the user reads it. Detection recognises the spoken phrase with a model of its own. */
export const WAKE_PHRASE = 'Hey Kaelo'
