/*
 * Picks the title to show, with the default one only where title is null or undefined.
 */
import type { ChiefSessionSummary } from '../../../../contract/index.ts'

export const displayTitle = ({ title, defaultTitle }: ChiefSessionSummary): string => title ?? defaultTitle
