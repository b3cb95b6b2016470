// The first import of a store's test: an empty workspace in a temporary home folder.
import './testingHome.ts'

import { initWorkspace, runMigrations } from './index.ts'

runMigrations()
initWorkspace()
