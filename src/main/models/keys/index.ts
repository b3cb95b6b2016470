export { callOffEntry, unlessCalledOff } from './calledOff.ts'
export { keyProtection, notEncrypted } from './protection.ts'
export { deleteApiKey, getApiKey, getKeyFailureReason, hasApiKey, hasUsableKey, setApiKey } from './store.ts'
