/*
 * Draws two groups of dashed circles, centred on the origin of the view box, as mere decoration
 * that screen readers skip.
 */
import styles from './AuthRing.module.css'

export function Rings() {
  return (
    <svg className={styles.rings} viewBox="-100 -100 200 200" aria-hidden="true">
      <g className={styles.outer}>
        <circle r="90" strokeDasharray="40 20 80 20" opacity=".6" />
        <circle r="90" strokeDasharray="5 55" opacity=".3" />
      </g>
      <g className={styles.inner}>
        <circle r="70" strokeDasharray="20 40" opacity=".3" />
      </g>
    </svg>
  )
}
