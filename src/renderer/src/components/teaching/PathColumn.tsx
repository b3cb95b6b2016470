/*
 * Draws one path as a column: the shares of its sources, its modules with their objectives and an
 * editable threshold, and the button that ratifies it. It holds no state. Typed thresholds come in
 * from the parent, and edits and the decision go back through callbacks. The figures and the list
 * of modules are taken ready-made from `Path` and shown in the order given.
 */
import type { CurriculumModule, CurriculumSource } from '../../../../contract/index.ts'
import { RegField } from '../../../shared/index.ts'
import { WorkButton } from '../controls/WorkButton.tsx'
import card from './Card.module.css'
import styles from './CurriculumGateCard.module.css'
import type { Path } from './paths.ts'

/** How many objectives of a module are shown. */
const MOST_OBJECTIVES = 3

interface PathColumnProps {
  curriculumId: string
  path: Path
  /** The thresholds that the user has typed in place of the proposed ones. */
  thresholds: Readonly<Record<string, string>>
  /**
   * While true, thresholds can be edited and the path can be ratified. Afterwards, a path that
   * isn't the chosen one is marked as passed over.
   */
  isOpen: boolean
  isChosen: boolean
  underWay: boolean
  /**
   * The key names path and module. Line breaks in the text have already been turned into spaces.
   */
  onThreshold(key: string, text: string): void
  onRatify(): unknown
}

/** One way to learn the subject: its modules, and what they are based on. */
export function PathColumn(props: PathColumnProps) {
  const { curriculumId, path, thresholds, isOpen, isChosen, underWay, onThreshold, onRatify } = props
  const types = path.types.map(({ percentage, name }) => `${percentage}% ${name}`).join(' · ')
  return (
    <section className={styles.path} data-passed-over={(!isOpen && !isChosen) || undefined}>
      <h4 className={`caption ${styles.label}`}>{path.label}</h4>
      <div className="second">
        {path.coverage.map(({ name, percentage }) => (
          <p key={name} data-provenance={name}>
            {percentage}% {name} ({path.sourceCount} sources)
          </p>
        ))}
        <p>
          <span className={path.isReferenceOnly ? card.amber : undefined}>
            TYPES: {types}
            {path.isReferenceOnly && ' — REFERENCE-ONLY:'}
          </span>
          {path.isReferenceOnly && ' teaches recall, no worked examples'}
        </p>
      </div>
      {path.modules.map(module => {
        // Has to keep the form that the drafts use, since `ratify` is sent the same keys. The
        // label is part of it because two paths can have modules of the same title. A missing key
        // shows the proposed threshold, but an emptied field counts as typed and stays empty. The
        // field can wrap yet holds a single line: a break and the blanks around it become one
        // space.
        const key = `${path.label}/${module.title}`
        return (
          <Module key={module.id} module={module}>
            <RegField
              regId="curriculumGate.pass-threshold-editable-before-rat"
              surface="curriculumGate"
              label={`Pass threshold of ${module.title}, ${path.label}`}
              title="Pass threshold — editable before ratification"
              className="field"
              multiline
              rows={1}
              disabled={!isOpen}
              value={thresholds[key] ?? module.threshold}
              onChange={event => onThreshold(key, event.target.value.replace(/\s*\n\s*/g, ' '))}
            />
          </Module>
        )
      })}
      {isOpen && (
        <WorkButton
          regId={`curriculumGate.ratify.${curriculumId}`}
          surface="curriculumGate"
          className={`button ${styles.ratify}`}
          underWay={underWay}
          onClick={onRatify}
        >
          {`RATIFY ${path.label.toUpperCase()}`}
        </WorkButton>
      )}
    </section>
  )
}

function Module({ module, children }: { module: CurriculumModule; children: React.ReactNode }) {
  // Has to be a JSON array of texts. Each text is also the React key of its list item, so the ones
  // shown should differ from each other.
  const objectives: string[] = JSON.parse(module.objectives_json)
  return (
    <div className={`second ${styles.module}`}>
      <h5 className={styles.moduleTitle}>
        <span>
          {module.module_order}. {module.title}
        </span>
        <span className="value">tier {module.practice_tier}</span>
      </h5>
      <ul className={`plain ${styles.objectives}`}>
        {objectives.slice(0, MOST_OBJECTIVES).map(objective => (
          <li key={objective}>{objective}</li>
        ))}
      </ul>
      {module.sources.map(source => (
        <Source key={source.local_path} source={source} />
      ))}
      {children}
    </div>
  )
}

const Source = ({ source: { url, provenance_class: provenance } }: { source: CurriculumSource }) => (
  <p className="cut" data-provenance={provenance}>
    [{provenance}]{' '}
    <a href={url} title={url} target="_blank" rel="noreferrer">
      {url.replace(/^https?:\/\/(www\.)?/, '')}
    </a>
  </p>
)
