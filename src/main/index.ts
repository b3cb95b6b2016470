import { start } from './startup/index.ts'

start()
