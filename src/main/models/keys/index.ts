export { keyProtection } from './protection.ts'
export { deleteApiKey, getApiKey, getKeyFailureReason, hasApiKey, setApiKey } from './store.ts'
