export { askUser } from './askUser.ts'
export { bringToFront, comeForward } from './bringToFront.ts'
export { markPendingClose } from './closeReasons.ts'
export { watchDeveloperKeys } from './developerKeys.ts'
export { attachWindowDiagnostics } from './diagnostics.ts'
export { endWithMessage } from './endWithMessage.ts'
export { openFloatingWindow, showElsewhere } from './floatingWindow.ts'
export { createWindow, getMainWindow, openMainWindow, reviveOnce, setMainWindow } from './mainWindow.ts'
export { openAddress } from './openAddress.ts'
export { OWN_TITLE_BAR, openPageWindow } from './pageWindow.ts'
export {
  askInBox,
  isAppEnding,
  isQuestionBox,
  questionsInFront,
  registerQuestionBoxes,
} from './questionBox.ts'
export { attachRendererLogForwarder } from './rendererLogs.ts'
export { saveAtTheEnd } from './saveAtTheEnd.ts'
export { keepTextSize, setMenu } from './textSize.ts'
export { attachWindowControlEvents, registerWindowControlHandlers } from './windowControls.ts'
