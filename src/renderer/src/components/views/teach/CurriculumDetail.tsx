import { useState } from 'react'
import type { EducationWork } from '../../../../../contract/index.ts'
import { ErrorLine, useRequest } from '../../../../shared/index.ts'
import { Module } from './Module.tsx'
import { NextStep } from './NextStep.tsx'
import styles from './TeachView.module.css'
import { useTeachingChanges } from './useTeaching.ts'

interface CurriculumDetailProps {
  curriculumId: string
  learner: string
  work: EducationWork | undefined
}

/** The modules of a subject, what the agent has achieved in them, and what comes next. */
export function CurriculumDetail({ curriculumId, learner, work }: CurriculumDetailProps) {
  const read = useRequest(
    // Only the single states are used. The answer as a whole counts as a failure until everything is done.
    async () => (await window.tavik.education.graduationPreconditions(curriculumId)).states,
    [curriculumId],
  )
  useTeachingChanges(read.again)
  const states = read.value ?? []
  const first = states.find(({ terminal }) => !terminal) ?? states.at(-1)
  const moduleAt = (order: string) => states.find(each => each.order === Number(order))
  /** The number that the user has typed, even if it isn't complete yet. */
  const [typed, setTyped] = useState<{ order: string; wasSettled: boolean } | null>(null)
  // Once this module is finished, the next one is shown.
  const order = typed && (typed.wasSettled || !moduleAt(typed.order)?.terminal) ? typed.order : null
  const [opened, setOpened] = useState<number | null | undefined>()
  const current = order === null ? first : moduleAt(order)
  const shown = opened === undefined ? current?.order : opened

  if (!read.value) return <ErrorLine className={styles.detail}>{read.error}</ErrorLine>
  return (
    <div className={styles.detail}>
      <ol className="plain">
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
        // The key depends on what has been done, and not on what is typed, so that the field keeps the focus.
        key={first?.runId}
        curriculumId={curriculumId}
        learner={learner}
        states={states}
        current={current}
        order={order ?? String(current?.order ?? '')}
        onOrder={text => setTyped({ order: text, wasSettled: moduleAt(text)?.terminal ?? false })}
        work={work}
      />
    </div>
  )
}
