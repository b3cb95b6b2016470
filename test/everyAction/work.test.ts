/*
 * Registers the story for the `work` group, with default surroundings.
 */
import { perform } from './perform.ts'

await perform('work')
