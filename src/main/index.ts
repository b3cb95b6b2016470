import { startApplication } from './start/startup/index.ts'

// Errors in the log name the lines of the sources, not those of the build.
process.setSourceMapsEnabled(true)
startApplication()
