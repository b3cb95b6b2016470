import { handle } from '../messages/index.ts'
import { getAutoUpdateEnabled, setAutoUpdateEnabled } from '../settings/index.ts'

/** The setting exists in every build; the updater registers its own channels where it runs. */
export function registerUpdateSettingHandlers(): void {
  handle('update:getAutoUpdate', getAutoUpdateEnabled)
  handle('update:setAutoUpdate', setAutoUpdateEnabled)
}
