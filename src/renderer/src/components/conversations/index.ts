export { ConversationLog } from './ConversationLog.tsx'
