export {
  cdpClickSelector,
  cdpExecuteScript,
  cdpNavigate,
  cdpQuerySelector,
  cdpScreenshot,
  cdpTypeText,
  type QueriedElement,
} from './commands.ts'
export { browserStatus, DEFAULT_PORT, getFrontTab, hostOfTab, listTabs } from './tabs.ts'
