/*
 * Registers the story for the `records` group, with default surroundings.
 */
import { perform } from './perform.ts'

await perform('records')
