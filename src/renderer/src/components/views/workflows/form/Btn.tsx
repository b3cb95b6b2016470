import { RegButton, type RegButtonProps } from '../../../../../shared/index.ts'
import styles from './form.module.css'

interface BtnProps extends Omit<RegButtonProps, 'surface'> {
  variant?: 'primary' | 'ghost' | 'danger'
}

/** A button of the workflow editor. The one for the next step has a colour of its own. */
export const Btn = ({ variant = 'primary', className = '', ...button }: BtnProps) => (
  <RegButton {...button} surface="workflows" className={`button small ${styles[variant]} ${className}`} />
)
