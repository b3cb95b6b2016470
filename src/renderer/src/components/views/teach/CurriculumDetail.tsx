import { useState } from 'react'
import type { EducationWork } from '../../../../../contract/index.ts'
import { useRequest } from '../../../../shared/index.ts'
import { ErrorLine } from '../../controls/ErrorLine.tsx'
import { Module } from './Module.tsx'
import { NextStep } from './NextStep.tsx'
import styles from './TeachView.module.css'
import { useTeachingChanges } from './useTeaching.ts'

interface CurriculumDetailProps {
  curriculumId: string
  learner: string
  work: EducationWork | undefined
}

/** The modules of a subject, what the agent has shown in them, and what comes next. */
export function CurriculumDetail({ curriculumId, learner, work }: CurriculumDetailProps) {
  const read = useRequest(
    // As a whole it would count as a failure until nothing is left to do.
    async () => (await window.tavik.education.graduationPreconditions(curriculumId)).states,
    [curriculumId],
  )
  useTeachingChanges(read.again)
  const states = read.value ?? []
  const first = states.find(({ terminal }) => !terminal) ?? states.at(-1)
  /** As typed: the user is in the middle of it. */
  const [typed, setTyped] = useState<string | null>(null)
  const [opened, setOpened] = useState<number | null | undefined>()
  const current = typed === null ? first : states.find(({ order }) => order === Number(typed))
  const shown = opened === undefined ? current?.order : opened

  if (!read.value) return <ErrorLine className={styles.detail}>{read.error}</ErrorLine>
  return (
    <div className={styles.detail}>
      <ol className={styles.modules}>
        {states.map(standing => (
          <Module
            key={standing.order}
            standing={standing}
            isOpen={standing.order === shown}
            onOpen={isOpen => setOpened(isOpen ? standing.order : null)}
          />
        ))}
      </ol>
      <NextStep
        key={current?.runId}
        curriculumId={curriculumId}
        learner={learner}
        states={states}
        current={current}
        order={typed ?? String(current?.order ?? '')}
        onOrder={setTyped}
        work={work}
      />
    </div>
  )
}
