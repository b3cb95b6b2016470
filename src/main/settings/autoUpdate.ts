import { getAppPref, setAppPref } from '../storage/index.ts'

const ENABLED = 'auto_update_enabled'

export const getAutoUpdateEnabled = (): boolean => getAppPref(ENABLED) === '1'
export const setAutoUpdateEnabled = (enabled: boolean): void => setAppPref(ENABLED, enabled ? '1' : '0')
