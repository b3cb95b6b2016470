export {
  cdpClickSelector,
  cdpExecuteScript,
  cdpNavigate,
  cdpQuerySelector,
  cdpScreenshot,
  cdpTypeText,
} from './commands.ts'
export { browserStatus, DEFAULT_PORT, getFrontTab, hostOfTab, listTabs } from './tabs.ts'
