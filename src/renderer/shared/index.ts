export { WAKE_PHRASE } from '../../contract/voice.ts'
export { BrandMark } from './chrome/BrandMark.tsx'
export * from './chrome/titleBar.ts'
export { WindowControls } from './chrome/WindowControls.tsx'
export {
  asDriver,
  type Handler,
  inputAsText,
  isDriven,
  isOpenAfterPress,
  logFailure,
  requireAccepted,
  takeAnswerToUser,
  useChangeHandler,
} from './controls/answers.ts'
export { holdKey } from './controls/holdKey.ts'
export { RegButton, type RegButtonProps } from './controls/RegButton.tsx'
export { RegClickable } from './controls/RegClickable.tsx'
export { RegField, type RegFieldProps } from './controls/RegField.tsx'
export { RegSlider } from './controls/RegSlider.tsx'
export { RegToggle } from './controls/RegToggle.tsx'
export * from './controls/registry.ts'
export { hasSlippedUnder, isStrayClick, stopSlipped } from './controls/strayPress.ts'
export { type ControlProps, useControl } from './controls/useControl.ts'
export { ErrorLine } from './ErrorLine.tsx'
export * from './failure.ts'
export { Icon, type IconName, StateGlyph, type WorkState } from './icons.tsx'
export { useLatest } from './useLatest.ts'
export * from './useRequest.ts'
export { useUnread } from './useUnread.ts'
