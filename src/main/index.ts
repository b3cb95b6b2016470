import { start } from './startup/index.ts'

// What the log tells of an error then names the lines of the sources, not of the build.
process.setSourceMapsEnabled(true)
start()
