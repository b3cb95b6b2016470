import type { ComponentType } from 'react'
import type { ChiefAnswer } from '../../../../contract/index.ts'
import { AcquisitionCard } from './skills/AcquisitionCard.tsx'

export interface CardProps {
  readonly answer: ChiefAnswer
  /** The conversation to which the answer belongs. */
  readonly conversation: string
}

/** What an answer can hold besides text and proposals. Each card draws nothing for an answer without its own field. */
export const cards: readonly ComponentType<CardProps>[] = [AcquisitionCard]
