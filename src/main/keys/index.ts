export { deleteApiKey, getApiKey, getKeyFailureReason, hasApiKey, setApiKey } from './store.ts'
