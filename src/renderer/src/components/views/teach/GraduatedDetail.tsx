/*
 * Sums up a curriculum after graduation: the facts at the top, the modules that can be opened, and
 * the skill with the button to have it written. One request reads the briefing, the defect rate
 * and the curriculum together, and withTitles joins the first and the last to give the modules
 * their titles. The small functions at the end turn the briefing's numbers and texts into
 * sentences. While work is present, UnderWay takes the place of the text about the skill.
 */
import { useState } from 'react'
import type { Curriculum, EducationWork, GraduationBriefing } from '../../../../../contract/index.ts'
import { STRANGERS } from '../../../../../contract/workOf.ts'
import { ErrorLine, RegButton, useAction, useRequest } from '../../../../shared/index.ts'
import { counted } from '../../../lib/wording.ts'
import { InstalledText } from '../../chat/skills/InstalledText.tsx'
import { Module } from './Module.tsx'
import styles from './TeachView.module.css'
import { UnderWay } from './UnderWay.tsx'
import { untilBegun, useTeachingChanges } from './useTeaching.ts'

interface GraduatedDetailProps {
  curriculumId: string
  learner: string
  work: EducationWork | undefined
}

/** Shows what an agent has achieved in a subject, what it hasn't, and the skill that its tasks follow. */
export function GraduatedDetail({ curriculumId, learner, work }: GraduatedDetailProps) {
  const { education } = window.tavik
  const read = useRequest(async () => {
    // All three are needed before anything is drawn, and a failure of one fails the request.
    const [briefing, defects, curriculum] = await Promise.all([
      education.graduationBriefing(curriculumId),
      education.defectRate(curriculumId),
      education.get(curriculumId),
    ])
    // Without a curriculum agentId is undefined, and the text of the skill is then left out.
    return { briefing, defects, agentId: curriculum?.agent_id, modules: withTitles(briefing, curriculum) }
  }, [curriculumId])
  useTeachingChanges(read.again)
  const writing = useAction(() => untilBegun(education.authorGraduationSkill(curriculumId)))
  // The order of the open module, or null. Holding one number means that opening a module closes
  // the one before.
  const [shown, setShown] = useState<number | null>(null)

  // Until there is a value, the error line is all that is drawn, so the code below can rely on the
  // briefing.
  if (!read.value) return <ErrorLine className={styles.detail}>{read.error}</ErrorLine>
  const { briefing, defects, agentId, modules } = read.value
  const { scope, authoredSkill } = briefing
  // Work that carries an error no longer counts as going on: UnderWay still shows it, but the
  // button can be pressed again. With no work this is false too, as undefined isn't null.
  const isAtWork = work?.error === null
  return (
    <div className={styles.detail}>
      <dl className={styles.facts} data-tvk-work-of={STRANGERS}>
        <dt className="caption">Shown</dt>
        <dd>{shownIn(scope.demonstrated) || 'Nothing'}</dd>
        <dt className="caption">Not shown</dt>
        <dd>{scope.notDemonstrated}</dd>
        <dt className="caption">Points</dt>
        <dd>{pointsOf(briefing)}</dd>
        <dt className="caption">Your checks</dt>
        <dd>{checksOf(briefing)}</dd>
        <dt className="caption">Since then</dt>
        <dd>
          {defects.value == null
            ? `No task of ${learner}'s is done yet.`
            : `${defects.flagged} of ${counted(defects.tasksSinceGraduation ?? 0, 'task')} flagged as wrong.`}
        </dd>
      </dl>
      <ol className="plain">
        {modules.map(module => (
          <Module
            key={module.order}
            standing={module}
            isOpen={shown === module.order}
            onOpen={isOpen => setShown(isOpen ? module.order : null)}
          />
        ))}
      </ol>
      <div className={styles.next}>
        {work ? (
          <UnderWay work={work} />
        ) : (
          <p className="second">
            {authoredSkill
              ? `${learner}'s tasks on this subject follow the skill that HR has written.`
              : `Until HR has written the skill, ${learner} works as before.`}
          </p>
        )}
        {authoredSkill && agentId && !work && (
          <div data-tvk-unread>
            <p className={`second ${styles.topics}`}>{topicsText(briefing, modules)}</p>
            <InstalledText agentId={agentId} skillId={authoredSkill.skill_id} height={180} />
          </div>
        )}
        <div className={styles.acts}>
          <RegButton
            regId="teach.author-skill"
            surface="teach"
            className={`button ${authoredSkill ? '' : 'primary'}`}
            disabled={isAtWork || writing.underWay}
            onClick={writing.run}
          >
            {authoredSkill ? 'Write skill anew' : 'Author skill'}
          </RegButton>
        </div>
        <ErrorLine>{writing.error}</ErrorLine>
      </div>
    </div>
  )
}

/** Says which tasks follow the skill. Some models name no words for it. */
function topicsText({ domain, authoredSkill }: GraduationBriefing, modules: readonly { title: string }[]) {
  // The caller has checked that there is a skill. The fallback serves the type, which allows none.
  const topics = authoredSkill?.topics ?? []
  const titles = [domain, ...modules.map(({ title }) => title)]
  // The domain and the titles of the modules don't count as words of HR's own, so one topic beyond
  // them is enough. With the domain “Sheets”, a module “Formulas” and the topics “Sheets” and
  // “pivot*”, this is true, and the hint about the star follows.
  const isNamed = topics.some(topic => !titles.includes(topic))
  const hint = isNamed
    ? topics.some(topic => topic.endsWith('*')) && 'A star stands for the rest of a word.'
    : 'HR has named no other words: have the skill written anew, if need be by a larger model.'
  // The hint is false when HR has named words without a star. The filter drops it, so that the
  // sentence doesn't end in “false”.
  return [`A task is on this subject if it mentions ${topics.join(', ')}.`, hint].filter(Boolean).join(' ')
}

/** Removes the state of passed modules from the text. The list below shows it. */
const shownIn = (demonstrated: string) =>
  demonstrated
    .replaceAll(' (scenarios-passed)', '')
    .replaceAll(
      / \(remediated-passed \(criterion: (.+?), cleared at attempt \d+ of \d+\)\)/g,
      ', after practice on “$1”',
    )

/**
 * Adds to each module of the briefing the title that it has in the curriculum.
 */
const withTitles = ({ modules }: GraduationBriefing, curriculum: Curriculum | null) =>
  modules.map(settled => {
    // The order alone isn't enough: modules are matched within the chosen path, since another path
    // can use the same number.
    const module = curriculum?.modules.find(
      ({ path_label, module_order }) =>
        path_label === curriculum.chosen_path && module_order === settled.order,
    )
    // A module that isn't found keeps its place in the list, with an empty title.
    return { ...settled, title: module?.title ?? '' }
  })

/**
 * Takes a share from 0 to 1 and rounds to whole numbers: 0.875 becomes “88 %”.
 */
const percent = (share: number) => `${Math.round(100 * share)} %`

/**
 * Null means that there is nothing to count, while 0 is a real result and is shown as “0 %”.
 */
function pointsOf({ numbers: { rubricScore } }: GraduationBriefing): string {
  return rubricScore.value === null
    ? 'No answer counts.'
    : `${percent(rubricScore.value)} in the answers that decided`
}

/**
 * With no checks there is no rate worth showing, so the count is tested first. A rate of 0.75 ends
 * the sentence in “75 %”.
 */
function checksOf({ numbers: { humanAgreement } }: GraduationBriefing): string {
  const { checks, verdictAgreementRate = 0 } = humanAgreement.allChecks
  return checks === 0
    ? 'None'
    : `${counted(checks, 'answer')} scored; HR came to the same result in ${percent(verdictAgreementRate)}`
}
