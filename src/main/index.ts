// The workspace is chosen and its database opened while this first module loads: everything else builds on it.
import './storage/index.ts'
import { start } from './startup/index.ts'

start()
